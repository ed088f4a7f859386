import { defineTexts } from '../../contracts/texts/translator.ts';

export const mobileTexts = defineTexts({
  title: { en: 'Mobile devices', zh: '移动设备' },
  detail: {
    en: 'Pairing a phone with this computer is not available yet',
    zh: '暂不支持将手机与这台电脑配对',
  },
  list: { en: 'Devices', zh: '设备列表' },
  add: { en: 'Add a device', zh: '添加设备' },
  loading: { en: 'Loading…', zh: '加载中…' },
  noDevices: { en: 'No phone is paired yet', zh: '还没有配对的手机' },
  justNow: { en: 'Just now', zh: '刚刚' },
  minutesAgo: { en: '{count} min ago', zh: '{count} 分钟前' },
  hoursAgo: { en: '{count} h ago', zh: '{count} 小时前' },
  online: { en: 'Online', zh: '在线' },
  revoke: { en: 'Unpair', zh: '解绑' },
  revokeConfirm: { en: 'Confirm', zh: '确认解绑' },
  revoking: { en: 'Unpairing…', zh: '解绑中…' },
  cancel: { en: 'Cancel', zh: '取消' },
  dismiss: { en: 'Dismiss', zh: '关闭提示' },
  generating: { en: 'Generating…', zh: '生成中…' },
  generateQr: { en: 'Generate a QR code', zh: '生成二维码' },
  refreshQr: { en: 'Refresh', zh: '刷新二维码' },
  qrLabel: { en: 'Pairing code', zh: '配对二维码' },
  qrExpiresIn: { en: 'Expires in {time}', zh: '{time} 后过期' },
  pairingUnavailable: {
    en: 'Mobile device pairing is not available yet',
    zh: '移动设备配对暂未开通',
  },
  managementUnavailable: { en: 'Device management is not available yet', zh: '设备管理暂未开通' },
  qrInstructions: {
    en: 'Scan the code with the KivoStrell app on your phone.',
    zh: '用手机上的 KivoStrell 扫描二维码。',
  },
});

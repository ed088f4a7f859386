import { pair } from './pair.ts';

export const bridgeTexts = pair({
  en: {
    engineUnconfigured: 'Setup required',
    engineConfigure: 'Configure KivoStrell',
    engineConnecting: 'Connecting',
    engineStarting: 'Starting engine',
    engineOffline: 'Offline',
    engineCheck: 'Open config or check connection',
    engineWorking: 'Working',
    engineInProgress: 'In progress',
    engineOnline: 'Online',
    modelBusy: 'The model service is busy. Trying again in %s s',
    modelUnreachable: 'The model cannot be reached. Trying again in %s s',
    modelSilent: 'The model has gone quiet. Still waiting for it …',
  },
  zh: {
    engineUnconfigured: '需要配置',
    engineConfigure: '点击配置 KivoStrell',
    engineConnecting: '连接中',
    engineStarting: '正在启动引擎',
    engineOffline: '已断线',
    engineCheck: '点击配置或检查连接',
    engineWorking: '任务中',
    engineInProgress: '处理中',
    engineOnline: '在线',
    modelBusy: '模型服务繁忙，%s 秒后重试',
    modelUnreachable: '无法连接模型服务，%s 秒后重试',
    modelSilent: '模型暂时没有响应，仍在等待…',
  },
});

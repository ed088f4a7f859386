const { smoke, device } = window.kivostrell;

async function probe() {
  if ((await device.hid.list()).length === 0)
    return smoke.skip('no HID devices enumerated (offscreen/CI sandbox)');
  addEventListener('keydown', ({ code, key, keyCode }) =>
    smoke.pass({ keydown: { code, key, keyCode } }),
  );
  setTimeout(() => smoke.skip('no keydown received in 10s (offscreen/CI)'), 10_000);
}

probe().catch(({ message }) => smoke.fail('exception', { message }));

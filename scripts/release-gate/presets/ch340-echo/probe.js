const { smoke, device } = window.kivostrell;

async function probe() {
  const isFound = (await device.serial.list()).some(({ vendorId }) => vendorId === 0x1a86);
  smoke.skip(
    isFound
      ? 'CH340 found, but the loop-back exchange is not wired yet'
      : 'No CH340 enumerated (VID 0x1a86)',
  );
}

probe().catch(({ message }) => smoke.fail('exception', { message }));

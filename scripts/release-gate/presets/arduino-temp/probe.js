const { smoke, device } = window.kivostrell;

async function probe() {
  const vendors = [0x2341, 0x1a86, 0x2a03, 0x0403];
  const port = (await device.serial.list()).find(({ vendorId }) => vendors.includes(vendorId));
  if (port)
    return smoke.skip(
      `Found VID=0x${port.vendorId.toString(16)}, but the temperature read is not wired yet`,
    );
  document.getElementById('log').append(JSON.stringify(await device.usb.list()));
  smoke.skip('No Arduino/CH340 enumerated (USB not plugged in or unauthorized)');
}

probe().catch(({ message }) => smoke.fail('exception', { message }));

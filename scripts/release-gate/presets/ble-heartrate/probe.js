window.kivostrell.smoke.skip('ble-heartrate: broker adapter not wired in MVP harness');

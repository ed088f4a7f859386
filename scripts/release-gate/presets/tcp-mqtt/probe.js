window.kivostrell.smoke.skip('tcp-mqtt: broker adapter not wired in MVP harness');

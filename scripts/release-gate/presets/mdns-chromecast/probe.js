window.kivostrell.smoke.skip('mdns-chromecast: broker adapter not wired in MVP harness');

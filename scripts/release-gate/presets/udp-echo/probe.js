window.kivostrell.smoke.skip('udp-echo: broker adapter not wired in MVP harness');

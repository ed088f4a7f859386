window.kivostrell.smoke.skip('android-list: broker adapter not wired in MVP harness');

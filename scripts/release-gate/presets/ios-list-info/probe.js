window.kivostrell.smoke.skip('ios-list-info: broker adapter not wired in MVP harness');

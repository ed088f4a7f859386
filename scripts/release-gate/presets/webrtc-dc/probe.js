window.kivostrell.smoke.skip('webrtc-dc: broker adapter not wired in MVP harness');

import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    include: ['{contracts,main,src,packages,sdk-iframe,testing,scripts}/**/*.test.{ts,tsx}'],
    globalSetup: ['testing/own-folders.ts'],
    testTimeout: 30_000,
    hookTimeout: 60_000,
  },
});

export { default } from '../ui-kit/vite.config.ts';

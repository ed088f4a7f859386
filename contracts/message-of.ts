export { messageOf } from '@kivostrell/node-kit/message-of';

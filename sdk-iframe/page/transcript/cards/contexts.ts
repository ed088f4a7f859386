import { createContext } from 'react';
import { NO_PROGRESS } from '../view/renderer.ts';
import type { CardAction } from './card-actions.ts';

export const ActionContext = createContext<(action: CardAction) => void>(() => {});
export const ProgressContext = createContext(NO_PROGRESS);

import type { Theme } from '../interface.ts';

const defaults: Record<Theme['mode'], Omit<Required<Theme>, 'mode'>> = {
  light: {
    surface: '#f5f6f8',
    raisedSurface: '#ffffff',
    border: '#dcdfe5',
    text: '#1d2129',
    mutedText: '#666e7c',
    accent: '#3b62e3',
    accentText: '#ffffff',
  },
  dark: {
    surface: '#1c1e23',
    raisedSurface: '#282b32',
    border: '#3a3e47',
    text: '#e8eaee',
    mutedText: '#9aa1ad',
    accent: '#5478ee',
    accentText: '#ffffff',
  },
};

export const completeTheme = (theme: Theme): Required<Theme> => ({
  ...defaults[theme.mode],
  ...theme,
});

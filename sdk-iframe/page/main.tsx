// Must be the first import: it declares the order of the CSS layers.
import './styles.css';

import { applyTheme } from './theme.ts';

applyTheme('dark');

/** Where a popup opens relative to its trigger. It flips when there is no room. */
export interface Placement {
  side?: 'top' | 'right' | 'bottom' | 'left';
  align?: 'start' | 'center' | 'end';
}

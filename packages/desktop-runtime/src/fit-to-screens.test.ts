import { expect, test } from 'vitest';
import { fitToScreens } from './fit-to-screens.ts';

test('a window opens where it can be seen completely', () => {
  const laptop = { x: 0, y: 25, width: 1366, height: 743 };
  const left = { x: -1920, y: 0, width: 1920, height: 1080 };
  type Place = [x: number, y: number, width: number, height: number];
  const cases: [Place, (typeof laptop)[], Place][] = [
    [
      [-1800, 100, 1280, 820],
      [laptop, left],
      [-1800, 100, 1280, 820],
    ],
    // That monitor is gone.
    [[-1800, 100, 1280, 700], [laptop], [0, 68, 1280, 700]],
    [
      [5000, 100, 1000, 700],
      [laptop, left],
      [366, 68, 1000, 700],
    ],
    [[0, 0, 1280, 820], [laptop], [0, 25, 1280, 743]],
    // Across two monitors
    [
      [-500, 100, 1000, 600],
      [laptop, left],
      [-500, 100, 1000, 600],
    ],
    [[0, 0, 1280, 820], [], [0, 0, 1280, 820]],
  ];
  const toPlace = ([x, y, width, height]: Place) => ({ x, y, width, height });
  for (const [place, screens, expected] of cases) {
    expect(fitToScreens(toPlace(place), screens), String(place)).toEqual(toPlace(expected));
  }
});

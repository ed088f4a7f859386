// The placeholder content of a wireframe block, by its role.
import { cx } from '@kivostrell/ui';
import { Image } from 'lucide-react';
import type { ReactNode } from 'react';
import { accentRgb as accent } from '../../../../contracts/theme/colors.ts';

export const white = (alpha: number) => `rgba(255,255,255,${alpha})`;

const shape = (width: number | string, height: number, background: string, borderRadius = 99) => (
  <div className="shrink-0" style={{ width, height, background, borderRadius }} />
);
const square = (size: number, fill: string, radius = 4) => shape(size, size, fill, radius);
const field = (className: string) => (
  <div
    className={cx('rounded-md border', className)}
    style={{ background: white(0.03), borderColor: white(0.04) }}
  />
);
const repeat = (count: number, className: string, item: (index: number) => ReactNode) =>
  [...Array(count).keys()].map((index) => (
    <div key={index} className={className}>
      {item(index)}
    </div>
  ));
const tool = () => square(20, white(0.04));

type Detail = [className: string, content: (width: number) => ReactNode];

const content: Detail = [
  'flex-col justify-center gap-[5px] px-2',
  () => repeat(3, '', (line) => shape(`${90 - 15 * line}%`, 6, white(0.05 - 0.01 * line))),
];

const details: Record<string, Detail> = {
  header: [
    'items-center gap-3 px-4',
    () => (
      <>
        {square(24, accent(0.2), 6)}
        {shape(70, 8, white(0.06))}
        <div className="ml-auto flex gap-2">{repeat(3, '', tool)}</div>
      </>
    ),
  ],
  sidebar: [
    'flex-col gap-1 px-2 pt-3',
    () =>
      repeat(5, '', (item) => (
        <div
          className="flex items-center gap-2 rounded-sm px-2 py-1.5"
          style={{ background: item ? undefined : accent(0.1) }}
        >
          {square(16, item ? white(0.04) : accent(0.2))}
          {shape(`${45 + 6 * item}%`, 6, item ? white(0.04) : accent(0.15))}
        </div>
      )),
  ],
  card: [
    'flex-col gap-1.5 p-3',
    () => (
      <>
        {shape('45%', 6, white(0.04))}
        {shape('60%', 16, accent(0.12))}
        <div className="mt-auto">{shape('35%', 4, white(0.03))}</div>
      </>
    ),
  ],
  'list-row': [
    'items-center gap-3 px-3',
    (width) => (
      <>
        {square(28, accent(0.08), 8)}
        <div className="flex flex-1 flex-col gap-1.5">
          {shape(`${45 + (width % 30)}%`, 8, white(0.06))}
          {shape(`${25 + (width % 20)}%`, 6, white(0.03))}
        </div>
        {shape(40, 8, white(0.04))}
      </>
    ),
  ],
  'form-field': [
    'flex-col justify-center gap-1.5 px-3',
    () => (
      <>
        {shape('30%', 6, white(0.05))}
        {field('h-6')}
      </>
    ),
  ],
  'nav-bar': [
    'items-center justify-around px-4',
    () =>
      repeat(4, 'flex flex-col items-center gap-[3px]', (item) => (
        <>
          {square(16, item ? white(0.04) : accent(0.15))}
          {shape(20, 4, item ? white(0.03) : accent(0.1))}
        </>
      )),
  ],
  'status-bar': [
    'items-center justify-between px-4',
    () => repeat(2, '', (item) => shape(item ? 80 : 60, 6, white(item ? 0.03 : 0.04))),
  ],
  search: [
    'items-center gap-2 px-3',
    () => (
      <>
        {shape(20, 20, white(0.04))}
        {shape('85%', 6, white(0.04))}
      </>
    ),
  ],
  media: [
    'items-center justify-center bg-[#ffffff03]',
    () => <Image className="size-8 stroke-[1.5]" color={white(0.08)} />,
  ],
  'input-bar': [
    'items-center gap-2 px-3',
    () => (
      <>
        {field('h-7 flex-1')}
        {square(32, accent(0.1), 8)}
      </>
    ),
  ],
  toolbar: ['items-center justify-center gap-2', () => repeat(5, '', tool)],
};

export function renderSkeletonDetail(role: string | undefined, width: number, alpha: number) {
  if (alpha <= 0) return null;
  const [className, render] = (role && Object.hasOwn(details, role) && details[role]) || content;
  return (
    <div className={cx('absolute inset-0 flex', className)} style={{ opacity: alpha }}>
      {render(width)}
    </div>
  );
}

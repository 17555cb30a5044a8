import { keptAtom } from '../../../common/base/kept-state.ts'

/** How many lines a chat's row shows. */
export type RowDensity = 'three' | 'two' | 'one'
export const ROW_DENSITIES: readonly RowDensity[] = ['three', 'two', 'one']
export const DENSITY_LABELS: Record<RowDensity, string> = { three: 'Three lines', two: 'Two lines', one: 'One line' }

/** A row's height in layout pixels. It stays the same whatever the chat is doing. */
export const ROW_HEIGHTS: Record<RowDensity, number> = { three: 68, two: 52, one: 34 }

export const rowDensityAtom = keptAtom<RowDensity>(
  'view',
  'inbox-density.v1',
  'three',
  (value, initial) => ROW_DENSITIES.find((density) => density === value) ?? initial,
)

const box = { fill: 'none', height: 16, viewBox: '0 0 256 256', width: 16 }
const stroke = { stroke: 'currentColor', strokeLinecap: 'round', strokeLinejoin: 'round', strokeWidth: 16 } as const

/** The icons show one row each, with a lower box for fewer lines. */
const ThreeLinesIcon = () => (
  <svg aria-hidden {...box} {...stroke}>
    <rect height="176" rx="28" width="192" x="32" y="40" />
    <path d="M68 88h120M68 128h96M68 168h64" />
  </svg>
)
const TwoLinesIcon = () => (
  <svg aria-hidden {...box} {...stroke}>
    <rect height="128" rx="28" width="192" x="32" y="64" />
    <path d="M68 108h120M68 148h80" />
  </svg>
)
const OneLineIcon = () => (
  <svg aria-hidden {...box} {...stroke}>
    <rect height="80" rx="28" width="192" x="32" y="88" />
    <path d="M68 128h120" />
  </svg>
)
const ICONS: Record<RowDensity, () => React.JSX.Element> = { three: ThreeLinesIcon, two: TwoLinesIcon, one: OneLineIcon }

export function RowDensityIcon({ density }: { density: RowDensity }) {
  const Icon = ICONS[density]
  return <Icon />
}

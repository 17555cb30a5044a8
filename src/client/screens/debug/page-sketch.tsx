/*
 * Draws the small abstract picture for a debug page, chosen by the page's `picture`. The sketches
 * are plain elements built once, when the module loads, and each use of a picture shares the same
 * one, so they can hold no data of a particular page. They consist of spans alone, which keeps
 * them valid inside a link or a button. In the icon sketch, `place % 4 === 1` colours places 1, 5
 * and 9 of the ten.
 */
import type { ReactNode } from 'react'
import { cn } from '../../kit/tools/cn.ts'
import type { DebugPage } from './pages.ts'

/**
 * The height is fixed here, and the caller gives the width.
 */
const Bar = ({ className }: { className: string }) => <span className={cn('h-1.5 rounded-full bg-border', className)} />
/**
 * Size and position come from the caller. The layers sketch also passes a shadow of its own.
 */
const Tile = ({ className }: { className?: string }) => <span className={cn('rounded-sm bg-card shadow-xs-soft', className)} />

/** Simple shapes that make pages easy to distinguish. */
const SKETCHES: Readonly<Record<DebugPage['picture'], ReactNode>> = {
  states: (
    <span className="grid w-36 gap-1.5">
      {['w-14', 'w-20', 'w-10'].map((width) => (
        <span className="flex items-center justify-between rounded-sm bg-card px-2 py-1.5 shadow-xs-soft" key={width}>
          <Bar className={width} />
          <span className="h-2 w-4 rounded-full bg-brand" />
        </span>
      ))}
    </span>
  ),
  chat: (
    <span className="grid w-36 gap-1.5">
      <span className="h-5 w-20 justify-self-end rounded-md bg-bubble" />
      <Bar className="w-32" />
      <Bar className="w-28" />
      <Bar className="w-16" />
    </span>
  ),
  controls: (
    <span className="flex items-center gap-2">
      <span className="h-5 w-12 rounded-sm bg-brand" />
      <Tile className="h-5 w-12" />
      <span className="h-4 w-7 rounded-full bg-border" />
    </span>
  ),
  layers: (
    <span className="relative block h-14 w-28">
      <Tile className="absolute top-0 left-0 h-9 w-18" />
      <Tile className="absolute top-2.5 left-5 h-9 w-18 shadow-md" />
      <Tile className="absolute top-5 left-10 h-9 w-18 shadow-float-md" />
    </span>
  ),
  letters: (
    <span className="flex items-baseline gap-2 text-muted-foreground">
      <span className="text-sm">Aa</span>
      <span className="text-lg">Aa</span>
      <span className="text-xl">Aa</span>
    </span>
  ),
  cards: (
    <span className="grid w-36 gap-1.5">
      <span className="h-6 rounded-sm border-l-2 border-warning bg-card shadow-xs-soft" />
      <span className="h-6 rounded-sm border-l-2 border-destructive bg-card shadow-xs-soft" />
    </span>
  ),
  icons: (
    <span className="grid grid-cols-5 gap-2">
      {Array.from({ length: 10 }, (_, place) => (
        <span className={cn('size-4 rounded-xs', place % 4 === 1 ? 'bg-brand' : 'bg-border')} key={place} />
      ))}
    </span>
  ),
}

/**
 * `aria-hidden` keeps screen readers from reading out the “Aa” of the letters sketch. The sketches
 * differ in height, so the frame has a fixed one and centres them.
 */
export const PageSketch = ({ picture }: Pick<DebugPage, 'picture'>) => (
  <span aria-hidden className="grid h-24 place-items-center bg-muted">
    {SKETCHES[picture]}
  </span>
)

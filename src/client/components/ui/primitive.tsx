// What the kit's pieces share: how a part takes its properties, and how what floats is placed and drawn.
import { useRender } from '@base-ui/react/use-render'
import {
  Children,
  isValidElement,
  type ComponentProps,
  type CSSProperties,
  type ElementType,
  type ReactElement,
  type ReactNode,
} from 'react'
import { cn } from '../../lib/cn.ts'

/** A primitive's properties, with plain classes and styles. */
export type PartProps<Part extends ElementType> = Omit<ComponentProps<Part>, 'className' | 'style' | 'render' | 'children'> & {
  children?: ReactNode
  className?: string
  style?: CSSProperties
}

/** Draws the single child as the part, in place of an element of its own. */
export type AsChild = { asChild?: boolean }

/** What `asChild` and the children mean to a primitive. */
export function drawnAs(asChild: boolean | undefined, children: ReactNode): { render?: ReactElement; children?: ReactNode } {
  if (!asChild) return { children }
  const child = Children.only(children)
  return isValidElement(child) ? { render: child } : { children }
}

/** For `render`: the element with what its primitive knows written onto it as attributes. */
export function withAttributes<State>(
  element: ReactElement,
  attributesOf: (state: State) => Record<`data-${string}` | `aria-${string}`, unknown>,
) {
  return (props: object, state: State) => <Drawn {...props} {...attributesOf(state)} drawn={element} />
}
function Drawn({ drawn, ref, ...props }: { drawn: ReactElement; ref?: React.Ref<Element> }) {
  return useRender({ render: drawn, ref, props })
}

/** Whether what an element opens is open, as its `data-state`. */
export const openness = ({ open }: { open: boolean }) => ({ 'data-state': open ? 'open' : 'closed' })

/** Where something floats, apart from what it is. */
type Placement = {
  align?: 'start' | 'center' | 'end'
  alignOffset?: number
  collisionPadding?: number | { top?: number; right?: number; bottom?: number; left?: number }
  side?: 'top' | 'right' | 'bottom' | 'left'
  sideOffset?: number
}
export type FloatingProps<Part extends ElementType> = PartProps<Part> & Placement

/** Parts the placing properties from those of the panel. What is not given is left out, so that defaults hold. */
export function splitPlacement<Props extends Placement>(props: Props): [Placement, Omit<Props, keyof Placement>] {
  const { align, alignOffset, collisionPadding, side, sideOffset, ...panel } = props
  const given = Object.entries({ align, alignOffset, collisionPadding, side, sideOffset }).filter(([, value]) => value !== undefined)
  return [Object.fromEntries(given), panel]
}

/**
 * The room between a floating panel's anchor and the window's edge, in the panel's own pixels. It is measured after the first
 * layout; until then the window's height bounds the panel, so that a long list inside never draws all its rows.
 */
export const AVAILABLE_HEIGHT = 'calc(var(--available-height, 100vh) / var(--content-zoom, 1))'

/** How everything that floats looks: there at once when it opens, fading when it goes, and never wider than the window. */
export const floatingPanel = (...classes: (string | undefined)[]): string =>
  cn(
    'max-w-[calc(var(--available-width,100vw)/var(--content-zoom,1))] rounded-lg bg-popover text-popover-foreground shadow-float-sm outline-none',
    'transition-opacity data-ending-style:opacity-0 data-instant:transition-none',
    ...classes,
  )

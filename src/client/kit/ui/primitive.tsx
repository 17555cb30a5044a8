// What the parts of the UI kit share: how they pass on their props, and how floating elements are positioned and styled.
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
import { cn } from '../tools/cn.ts'

/** The props of a primitive, with plain `className` and `style` values. */
export type PartProps<Part extends ElementType> = Omit<ComponentProps<Part>, 'className' | 'style' | 'render' | 'children'> & {
  children?: ReactNode
  className?: string
  style?: CSSProperties
}

/** Renders the single child as this part, instead of an element of its own. */
export type AsChild = { asChild?: boolean }

/** Translates `asChild` and `children` into the props of a primitive. */
export function drawnAs(asChild: boolean | undefined, children: ReactNode): { render?: ReactElement; children?: ReactNode } {
  if (!asChild) return { children }
  const child = Children.only(children)
  return isValidElement(child) ? { render: child } : { children }
}

/** For a primitive's `render` prop: adds attributes to the element that depend on the primitive's state. */
export function withAttributes<State>(
  element: ReactElement,
  attributesOf: (state: State) => Record<`data-${string}` | `aria-${string}`, unknown>,
) {
  return (props: object, state: State) => <Drawn {...props} {...attributesOf(state)} drawn={element} />
}
function Drawn({ drawn, ref, ...props }: { drawn: ReactElement; ref?: React.Ref<Element> }) {
  return useRender({ render: drawn, ref, props })
}

/** The `data-state` attribute, which says whether what an element opens is open. */
export const openness = ({ open }: { open: boolean }) => ({ 'data-state': open ? 'open' : 'closed' })

/** The props that position a floating element. */
type Placement = {
  align?: 'start' | 'center' | 'end'
  alignOffset?: number
  collisionPadding?: number | { top?: number; right?: number; bottom?: number; left?: number }
  side?: 'top' | 'right' | 'bottom' | 'left'
  sideOffset?: number
}
export type FloatingProps<Part extends ElementType> = PartProps<Part> & Placement

/** Separates the positioning props from those of the panel. Undefined props are left out, so that defaults apply. */
export function splitPlacement<Props extends Placement>(props: Props): [Placement, Omit<Props, keyof Placement>] {
  const { align, alignOffset, collisionPadding, side, sideOffset, ...panel } = props
  const given = Object.entries({ align, alignOffset, collisionPadding, side, sideOffset }).filter(([, value]) => value !== undefined)
  return [Object.fromEntries(given), panel]
}

/**
 * The space between a floating panel's anchor and the edge of the window, in the panel's own pixels. It is only known after the first
 * layout. Until then the window's height is the limit, so that a long list inside never renders all of its items.
 */
export const AVAILABLE_HEIGHT = 'calc(var(--available-height, 100vh) / var(--content-zoom, 1))'

/** The classes of everything that floats. It appears at once, fades out when it closes, and is never wider than the window. */
export const floatingPanel = (...classes: (string | undefined)[]): string =>
  cn(
    'max-w-[calc(var(--available-width,100vw)/var(--content-zoom,1))] rounded-lg bg-popover text-popover-foreground shadow-float-sm outline-none',
    'transition-opacity data-ending-style:opacity-0 data-instant:transition-none',
    ...classes,
  )

/*
 * Wraps the Base UI preview card so that delays can be set on the card as a whole. The library
 * takes them on the trigger, so HoverCard puts them in a context and HoverCardTrigger reads them
 * there. HoverCardContent splits its props between the positioner and the popup and limits the
 * width to the window.
 */
import { PreviewCard as Primitive } from '@base-ui/react/preview-card'
import { createContext, useContext, useMemo, type ComponentProps } from 'react'
import { useAppZoomStyle, zoomMaxSize } from '../hooks/use-app-zoom-style.ts'
import { useChromeCollisionPadding } from '../hooks/use-chrome-collision-padding.ts'
import { usePortalContainer } from '../hooks/use-portal-container.ts'
import { drawnAs, floatingPanel, splitPlacement, type AsChild, type FloatingProps, type PartProps } from './primitive.tsx'

type Delays = { openDelay?: number; closeDelay?: number }
/**
 * The empty default lets a trigger without a HoverCard above it render, with both delays
 * undefined.
 */
const DelayContext = createContext<Delays>({})

/** A card about the element under the pointer. The delays are in milliseconds. */
export function HoverCard({ closeDelay, openDelay, ...props }: ComponentProps<typeof Primitive.Root> & Delays) {
  // The memo keeps the same object until a delay changes, so triggers don't render again each time
  // the card does.
  return (
    <DelayContext value={useMemo(() => ({ closeDelay, openDelay }), [closeDelay, openDelay])}>
      <Primitive.Root {...props} />
    </DelayContext>
  )
}

export function HoverCardTrigger({ asChild, children, ...props }: PartProps<typeof Primitive.Trigger> & AsChild) {
  // The delays are passed before the trigger's own props, so a delay set directly on one trigger
  // wins over the card's.
  const { closeDelay, openDelay } = useContext(DelayContext)
  return (
    <Primitive.Trigger
      closeDelay={closeDelay}
      data-slot="hover-card-trigger"
      delay={openDelay}
      {...props}
      {...drawnAs(asChild, children)}
    />
  )
}

export function HoverCardContent({ className, style, ...props }: FloatingProps<typeof Primitive.Popup>) {
  // The offset of 4 comes before the placement, and the maximum width before the caller's style,
  // so both are defaults that a caller can replace.
  const [placement, panel] = splitPlacement(props)
  const chrome = useChromeCollisionPadding()
  return (
    <Primitive.Portal container={usePortalContainer()} data-slot="hover-card-portal">
      <Primitive.Positioner className="z-50" collisionPadding={chrome} sideOffset={4} {...placement}>
        <Primitive.Popup
          data-slot="hover-card-content"
          {...panel}
          className={floatingPanel('w-64 rounded-xl p-4 text-sm', className)}
          style={useAppZoomStyle({ maxWidth: zoomMaxSize('width', '100vw'), ...style })}
        />
      </Primitive.Positioner>
    </Primitive.Portal>
  )
}

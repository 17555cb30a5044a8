import { Tooltip as Primitive } from '@base-ui/react/tooltip'
import { createContext, useContext, useId, useMemo, useState, type ComponentProps } from 'react'
import { useAppZoomStyle, zoomMaxSize } from '../hooks/use-app-zoom-style.ts'
import { useChromeCollisionPadding } from '../hooks/use-chrome-collision-padding.ts'
import { usePortalContainer } from '../hooks/use-portal-container.ts'
import { drawnAs, floatingPanel, splitPlacement, withAttributes, type AsChild, type FloatingProps, type PartProps } from './primitive.tsx'

/** Whether the pointer can move onto a tooltip's content. */
const HoverableContext = createContext(true)
const TriggerContext = createContext<{ delay?: number; contentId?: string; closeOnClick?: boolean }>({})

type TooltipProps = Omit<ComponentProps<typeof Primitive.Root>, 'disableHoverablePopup'> & {
  /** How long the pointer must rest before the tooltip opens. Defaults to the window's usual delay. */
  delayDuration?: number
  /** Makes the tooltip ignore the pointer, so that a row stays highlighted while one of its controls shows a tooltip. */
  disableHoverableContent?: boolean
  /**
   * For a trigger that shows the result of a click in its tooltip: whether it is doing so now. The click keeps the tooltip open, and it
   * closes once the result has been shown.
   */
  isAnswering?: boolean
}

export function Tooltip({ delayDuration, disableHoverableContent, isAnswering, ...props }: TooltipProps) {
  const contentId = useId()
  const answers = isAnswering !== undefined
  const trigger = useMemo(() => ({ delay: delayDuration, contentId, closeOnClick: !answers }), [answers, delayDuration, contentId])
  const [isOpen, setOpen] = useState(false)
  const [wasAnswering, setWasAnswering] = useState(isAnswering)
  if (wasAnswering !== isAnswering) {
    setWasAnswering(isAnswering)
    if (wasAnswering) setOpen(false)
  }
  return (
    <HoverableContext value={!disableHoverableContent}>
      <TriggerContext value={trigger}>
        <Primitive.Root
          {...(answers && { onOpenChange: setOpen, open: isOpen })}
          {...props}
          disableHoverablePopup={disableHoverableContent}
        />
      </TriggerContext>
    </HoverableContext>
  )
}

/** The tooltip opens under the pointer, and when the trigger gets the focus by keyboard. */
export function TooltipTrigger({ asChild, children, ...props }: PartProps<typeof Primitive.Trigger> & AsChild) {
  const { closeOnClick, contentId, delay } = useContext(TriggerContext)
  const element = drawnAs(asChild, children).render ?? <button type="button">{children}</button>
  return (
    <Primitive.Trigger
      data-slot="tooltip-trigger"
      closeOnClick={closeOnClick}
      delay={delay}
      {...props}
      render={withAttributes(element, ({ open }: { open: boolean }) => (open ? { 'aria-describedby': contentId } : {}))}
    />
  )
}

export function TooltipContent({
  className,
  maxWidth = '20rem',
  style,
  ...props
}: FloatingProps<typeof Primitive.Popup> & { maxWidth?: string }) {
  const [placement, panel] = splitPlacement(props)
  const isHoverable = useContext(HoverableContext)
  const { contentId } = useContext(TriggerContext)
  const chrome = useChromeCollisionPadding()
  return (
    <Primitive.Portal container={usePortalContainer()}>
      <Primitive.Positioner className="z-65" collisionPadding={chrome} sideOffset={6} {...placement}>
        <Primitive.Popup
          data-slot="tooltip-content"
          id={contentId}
          role="tooltip"
          {...panel}
          className={floatingPanel(
            'flex w-max gap-2 select-none rounded-md px-2.25 py-1.25 text-xs text-balance wrap-anywhere shadow-float-md',
            isHoverable ? 'data-closed:pointer-events-none' : 'pointer-events-none',
            className,
          )}
          style={useAppZoomStyle({ maxWidth: zoomMaxSize('width', maxWidth), ...style })}
        />
      </Primitive.Positioner>
    </Primitive.Portal>
  )
}

/** Each window needs one. While a tooltip is open, those of neighbouring elements open without a delay. */
export function TooltipProvider({
  delayDuration,
  ...props
}: Omit<ComponentProps<typeof Primitive.Provider>, 'delay'> & { delayDuration?: number }) {
  return <Primitive.Provider data-slot="tooltip-provider" {...props} delay={delayDuration} />
}

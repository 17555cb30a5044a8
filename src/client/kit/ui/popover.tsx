/*
 * Wraps Base UI's popover so that its parts find each other through a context. `Popover` creates
 * the trigger's id, the slot for an anchor element and the ref for closing. The trigger takes the
 * id, `PopoverAnchor` fills the slot, and `PopoverContent` reads all of them to name, position and
 * close its panel.
 */
import { Popover as Primitive } from '@base-ui/react/popover'
import {
  createContext,
  useContext,
  useId,
  useMemo,
  useRef,
  useState,
  type ComponentProps,
  type KeyboardEvent,
  type Ref,
  type RefObject,
} from 'react'
import { useAppZoomStyle } from '../hooks/use-app-zoom-style.ts'
import { useChromeCollisionPadding } from '../hooks/use-chrome-collision-padding.ts'
import { usePortalContainer } from '../hooks/use-portal-container.ts'
import { ClosedWithTab, type Closing } from './closed-with-tab.tsx'
import {
  AVAILABLE_HEIGHT,
  drawnAs,
  floatingPanel,
  openness,
  splitPlacement,
  withAttributes,
  type AsChild,
  type FloatingProps,
  type PartProps,
} from './primitive.tsx'

type Anchor = {
  actions?: RefObject<Closing | null>
  element: Element | null
  attach: (element: Element | null) => void
  triggerId?: string
}
/**
 * The default for parts outside a `Popover`: there is no anchor, and attaching one does nothing.
 */
const AnchorContext = createContext<Anchor>({ element: null, attach() {} })

/** The panel is named after its trigger, unless it has a name of its own. */
export function Popover(props: ComponentProps<typeof Primitive.Root>) {
  const triggerId = useId()
  // State and not a ref, so that the content is rendered again and moves once the anchor is
  // attached.
  const [element, attach] = useState<Element | null>(null)
  const actions = useRef<Closing>(null)
  // Memoised, so that the parts are only rendered again for a new anchor or id and not with each
  // render of the parent.
  return (
    <AnchorContext value={useMemo(() => ({ actions, element, attach, triggerId }), [element, triggerId])}>
      <Primitive.Root actionsRef={actions} {...props} />
    </AnchorContext>
  )
}

export function PopoverTrigger({ asChild, children, ...props }: PartProps<typeof Primitive.Trigger> & AsChild) {
  // Without `asChild`, it draws a button of its own.
  const element = drawnAs(asChild, children).render ?? <button type="button">{children}</button>
  return (
    <Primitive.Trigger
      data-slot="popover-trigger"
      id={useContext(AnchorContext).triggerId}
      {...props}
      render={withAttributes(element, openness)}
    />
  )
}

/** Positions the content next to this element instead of the trigger. */
export function PopoverAnchor({ asChild, children, ...props }: Omit<ComponentProps<'div'>, 'ref'> & AsChild) {
  const { attach } = useContext(AnchorContext)
  const element = drawnAs(asChild, children).render ?? <div>{children}</div>
  // `attach` serves as the ref, so it gets the element on mount and null on unmount. After that,
  // the content is placed next to the trigger again.
  return withAttributes(element, () => ({}))({ 'data-slot': 'popover-anchor', ...props, ref: attach satisfies Ref<Element> }, {})
}

type ContentProps = FloatingProps<typeof Primitive.Popup> & {
  /** Whether it asks something. Then it waits for the answer, also while the person uses a page or another tab. */
  isQuestion?: boolean
  /**
   * A CSS length. The panel gets no higher than this, nor than the available space.
   */
  maxHeight?: string
}

export function PopoverContent({ className, isQuestion = false, maxHeight, style, ...props }: ContentProps) {
  const [placement, panel] = splitPlacement(props)
  const { actions, element, triggerId } = useContext(AnchorContext)
  const chrome = useChromeCollisionPadding()
  // With "20rem", the smaller of 20rem and the available height applies. It is set after the
  // caller's `style`, so a `maxHeight` in there has no effect.
  const bound = maxHeight ? `min(${maxHeight}, ${AVAILABLE_HEIGHT})` : AVAILABLE_HEIGHT
  return (
    <Primitive.Portal container={usePortalContainer()}>
      <Primitive.Positioner anchor={element ?? undefined} className="z-60" collisionPadding={chrome} sideOffset={4} {...placement}>
        <Primitive.Popup
          data-slot="popover-content"
          aria-labelledby={panel['aria-label'] ? undefined : triggerId}
          onKeyDownCapture={ignoreWhileClosing}
          {...panel}
          className={floatingPanel('w-72 overflow-hidden rounded-xl p-4 text-sm', className)}
          style={useAppZoomStyle({ ...style, maxHeight: bound })}
        />
        {!isQuestion && <ClosedWithTab actions={actions} />}
      </Primitive.Positioner>
    </Primitive.Portal>
  )
}

/** A closing popover keeps the focus until it has faded out. Pressing Enter again must not repeat the action. */
function ignoreWhileClosing(event: KeyboardEvent<HTMLDivElement>) {
  // This runs in the capture phase, so a key is stopped before it reaches a button in the panel.
  // Preventing the default also stops the click that the browser makes from Enter.
  if (!event.currentTarget.hasAttribute('data-closed')) return
  event.preventDefault()
  event.stopPropagation()
}

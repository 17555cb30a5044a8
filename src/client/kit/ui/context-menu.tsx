import { ContextMenu as Primitive } from '@base-ui/react/context-menu'
import { createContext, useContext, useRef, type ComponentProps, type PointerEvent, type RefObject } from 'react'
import { useAppZoomStyle } from '../hooks/use-app-zoom-style.ts'
import { useChromeCollisionPadding } from '../hooks/use-chrome-collision-padding.ts'
import { usePortalContainer } from '../hooks/use-portal-container.ts'
import { isLinux } from '../../../shared/os-conventions.ts'
import { ClosedWithTab, type Closing } from './closed-with-tab.tsx'
import { createMenuPieces, finalFocusOf, menuContentClass, menuContentStyle, type OnCloseAutoFocus } from './menu-pieces.tsx'
import { useOpeningReleaseGuard, type PanelPointerHandlers } from './opening-release-guard.ts'
import { drawnAs, splitPlacement, type AsChild, type FloatingProps, type PartProps } from './primitive.tsx'

/** The menu of a right click, opened at the pointer. */
export function ContextMenu({ modal = true, ...props }: ComponentProps<typeof Primitive.Root> & { modal?: boolean }) {
  const actions = useRef<Closing>(null)
  return (
    <ActionsContext value={actions}>
      <ModalContext value={modal}>
        <Primitive.Root actionsRef={actions} {...props} />
      </ModalContext>
    </ActionsContext>
  )
}
const ActionsContext = createContext<RefObject<Closing | null> | undefined>(undefined)

/**
 * Whether an open menu blocks the pointer in the rest of the window. If it doesn't, a right click elsewhere opens the next menu at once.
 */
const ModalContext = createContext(true)

export const ContextMenuTrigger = ({ asChild, children, ...props }: PartProps<typeof Primitive.Trigger> & AsChild) => (
  <Primitive.Trigger data-slot="context-menu-trigger" {...props} {...drawnAs(asChild, children)} />
)

type ContentProps = Omit<FloatingProps<typeof Primitive.Popup>, keyof PanelPointerHandlers> & PanelPointerHandlers & OnCloseAutoFocus

export function ContextMenuContent(props: ContentProps) {
  const [placement, panel] = splitPlacement(props)
  const chrome = useChromeCollisionPadding()
  const isModal = useContext(ModalContext)
  return (
    <Primitive.Portal className={isModal ? undefined : '*:data-base-ui-inert:pointer-events-none'} container={usePortalContainer()}>
      <Primitive.Positioner className="z-60 outline-none" collisionPadding={chrome} {...placement}>
        <GuardedPanel {...panel} />
        <ClosedWithTab actions={useContext(ActionsContext)} />
      </Primitive.Positioner>
    </Primitive.Portal>
  )
}

/** A component of its own, because the guard's time starts when it is mounted, which is when the menu opens. */
function GuardedPanel({ className, onCloseAutoFocus, onPointerDownCapture, onPointerUpCapture, style, ...props }: ContentProps) {
  return (
    <Primitive.Popup
      data-slot="context-menu-content"
      finalFocus={finalFocusOf(onCloseAutoFocus)}
      {...useOpeningReleaseGuard({ onPointerDownCapture, onPointerUpCapture })}
      {...useDraggedChoice()}
      {...props}
      className={menuContentClass(className)}
      style={useAppZoomStyle(menuContentStyle(style))}
    />
  )
}

/**
 * Lets the person press the right button, drag to an item and release to choose it. The primitive only supports that on macOS, but Linux
 * opens menus on the press too.
 */
function useDraggedChoice() {
  const wasPressedInside = useRef(false)
  return {
    onPointerDown() {
      wasPressedInside.current = true
    },
    onPointerUp({ button, target }: PointerEvent<HTMLDivElement>) {
      const isDragged = button === 2 && !wasPressedInside.current
      wasPressedInside.current = false
      if (isDragged && isLinux() && target instanceof Element) target.closest<HTMLElement>('[role^=menuitem]')?.click()
    },
  }
}

export const {
  Item: ContextMenuItem,
  CheckboxItem: ContextMenuCheckboxItem,
  RadioGroup: ContextMenuRadioGroup,
  RadioItem: ContextMenuRadioItem,
  Label: ContextMenuLabel,
  Separator: ContextMenuSeparator,
  Shortcut: ContextMenuShortcut,
  Sub: ContextMenuSub,
  SubTrigger: ContextMenuSubTrigger,
  SubContent: ContextMenuSubContent,
} = createMenuPieces('context-menu', 'data-disabled:pointer-events-none data-disabled:opacity-50')

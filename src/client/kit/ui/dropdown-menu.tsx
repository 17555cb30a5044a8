/*
 * Builds the app's dropdown menu from the Base UI menu. DropdownMenu creates a ref for the menu's
 * actions and shares it through context, and DropdownMenuContent hands it to ClosedWithTab, which
 * is rendered next to the popup. The content also sorts its props between the positioner and the
 * popup and adds the app's zoom and collision padding. The items and other pieces come from
 * createMenuPieces.
 */
import { Menu } from '@base-ui/react/menu'
import { createContext, useContext, useRef, type ComponentProps, type RefObject } from 'react'
import { useAppZoomStyle } from '../hooks/use-app-zoom-style.ts'
import { useChromeCollisionPadding } from '../hooks/use-chrome-collision-padding.ts'
import { usePortalContainer } from '../hooks/use-portal-container.ts'
import { ClosedWithTab, type Closing } from './closed-with-tab.tsx'
import { createMenuPieces, finalFocusOf, menuContentClass, menuContentStyle, type OnCloseAutoFocus } from './menu-pieces.tsx'
import { drawnAs, openness, splitPlacement, withAttributes, type AsChild, type FloatingProps, type PartProps } from './primitive.tsx'

/** A menu that is opened by a button or another control. */
export function DropdownMenu(props: ComponentProps<typeof Menu.Root>) {
  // Starts as null and is filled by Menu.Root through actionsRef. Being a ref, it can change
  // without rendering the menu again.
  const actions = useRef<Closing>(null)
  return (
    <ActionsContext value={actions}>
      <Menu.Root actionsRef={actions} {...props} />
    </ActionsContext>
  )
}
/**
 * Undefined for content that is used outside a DropdownMenu. The constant stands below the
 * component that uses it, which works because components read it only when they render.
 */
const ActionsContext = createContext<RefObject<Closing | null> | undefined>(undefined)

export function DropdownMenuTrigger({ asChild, children, ...props }: PartProps<typeof Menu.Trigger> & AsChild) {
  // Without an element to draw as, the trigger becomes a plain button. Its type is set because a
  // button inside a form would otherwise submit it.
  const element = drawnAs(asChild, children).render ?? <button type="button">{children}</button>
  // The children are already inside the element, so they are not passed to Menu.Trigger again.
  return <Menu.Trigger data-slot="dropdown-menu-trigger" {...props} render={withAttributes(element, openness)} />
}

export function DropdownMenuContent({
  className,
  onCloseAutoFocus,
  style,
  ...props
}: FloatingProps<typeof Menu.Popup> & OnCloseAutoFocus & { anchor?: ComponentProps<typeof Menu.Positioner>['anchor'] }) {
  // The anchor is taken out of the remaining props because it belongs to the positioner and must
  // not reach the popup.
  const [placement, { anchor, ...panel }] = splitPlacement(props)
  const chrome = useChromeCollisionPadding()
  return (
    <Menu.Portal container={usePortalContainer()}>
      <Menu.Positioner anchor={anchor} className="z-60 outline-none" collisionPadding={chrome} sideOffset={4} {...placement}>
        <Menu.Popup
          data-slot="dropdown-menu-content"
          finalFocus={finalFocusOf(onCloseAutoFocus)}
          {...panel}
          className={menuContentClass(className)}
          style={useAppZoomStyle(menuContentStyle(style))}
        />
        <ClosedWithTab actions={useContext(ActionsContext)} />
      </Menu.Positioner>
    </Menu.Portal>
  )
}

export const {
  Item: DropdownMenuItem,
  CheckboxItem: DropdownMenuCheckboxItem,
  RadioGroup: DropdownMenuRadioGroup,
  RadioItem: DropdownMenuRadioItem,
  Label: DropdownMenuLabel,
  Separator: DropdownMenuSeparator,
  Shortcut: DropdownMenuShortcut,
  Sub: DropdownMenuSub,
  SubTrigger: DropdownMenuSubTrigger,
  SubContent: DropdownMenuSubContent,
} = createMenuPieces('dropdown-menu', 'data-disabled:cursor-not-allowed data-disabled:opacity-50')

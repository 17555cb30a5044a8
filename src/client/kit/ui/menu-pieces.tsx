// The items and submenus of context menus and dropdown menus. The two only differ in their names and in how disabled items look.
import { Menu } from '@base-ui/react/menu'
import { Check, ChevronRight, Circle } from 'lucide-react'
import type { ComponentProps, CSSProperties, SyntheticEvent } from 'react'
import { useAppZoomStyle } from '../hooks/use-app-zoom-style.ts'
import { useChromeCollisionPadding } from '../hooks/use-chrome-collision-padding.ts'
import { usePortalContainer } from '../hooks/use-portal-container.ts'
import { cn } from '../tools/cn.ts'
import { AVAILABLE_HEIGHT, drawnAs, floatingPanel, splitPlacement, type AsChild, type FloatingProps, type PartProps } from './primitive.tsx'

/**
 * The variant is written to `data-variant` on the item, and the classes in `ROWS` select on that
 * attribute. `default` has no classes there, so such an item keeps the plain row's look.
 */
type MenuItemVariant = 'default' | 'destructive' | 'developer'

/** Called when an item is chosen. Prevent the event's default to keep the menu open. */
type OnSelect = { onSelect?: (event: SyntheticEvent) => void }
type Inset = { inset?: boolean }

/** The classes of menu items. The text of inset items is aligned with that of radio items. */
const ROWS = {
  row: 'relative flex min-h-7 cursor-default items-center gap-2 rounded-sm px-2 py-1 text-sm outline-none select-none',
  lit: 'data-highlighted:bg-accent',
  icons: '[&_svg]:pointer-events-none [&_svg]:shrink-0 [&_svg]:text-muted-foreground',
  inset: 'data-inset:pl-8',
  destructive:
    'data-[variant=destructive]:text-destructive-ink data-[variant=destructive]:data-highlighted:bg-destructive-ink/10 data-[variant=destructive]:[&_svg]:text-destructive-ink',
  developer: 'data-[variant=developer]:text-developer data-[variant=developer]:[&_svg]:text-developer',
}
/**
 * The panel is at least 8rem wide and at most 28rem, or less if less space is available. That
 * space is divided by the content's zoom: 300px at a zoom of 1.5 leaves a limit of 200px. Without
 * the variables, the limit comes from the window's width and a zoom of 1.
 */
const menuPanel = (...classes: (string | undefined)[]) =>
  floatingPanel(
    'min-w-32 max-w-[min(28rem,calc(var(--available-width,100vw)/var(--content-zoom,1)))] p-1 text-sm wrap-anywhere select-none',
    ...classes,
  )

/** Creates the parts of a kind of menu. Their names start with `slot`, and `disabledRow` has the classes of disabled items. */
export function createMenuPieces(slot: 'context-menu' | 'dropdown-menu', disabledRow: string) {
  // The caller's classes go last, because `cn` keeps the later of two contradicting classes.
  const row = (...classes: (string | undefined)[]) => cn(ROWS.row, ROWS.lit, ROWS.icons, disabledRow, ...classes)

  // `onSelect` is taken out of the props because the element has no such event. `choosing` joins
  // it with `onClick` into one click handler.
  function Item({
    asChild,
    children,
    className,
    inset,
    onSelect,
    variant = 'default',
    ...props
  }: Omit<PartProps<typeof Menu.Item>, 'onSelect'> & AsChild & Inset & OnSelect & { variant?: MenuItemVariant }) {
    // `inset || undefined` leaves the attribute out for `false`. React would write
    // `data-inset="false"`, and the `data-inset:` classes match as soon as the attribute exists.
    // `className` and `onClick` come after the spread props, so that the merged versions aren't
    // replaced by the caller's own.
    return (
      <Menu.Item
        data-slot={`${slot}-item`}
        data-inset={inset || undefined}
        data-variant={variant}
        {...props}
        {...drawnAs(asChild, children)}
        className={row(ROWS.inset, ROWS.destructive, ROWS.developer, className)}
        onClick={choosing(props.onClick, onSelect)}
      />
    )
  }

  // `closeOnClick` is set before the spread props, so a caller can still turn it off. The `pr-8`
  // padding reserves the space in which the absolutely positioned check mark is drawn, so the text
  // doesn't move when it appears.
  function CheckboxItem({ children, className, onSelect, ...props }: Omit<PartProps<typeof Menu.CheckboxItem>, 'onSelect'> & OnSelect) {
    return (
      <Menu.CheckboxItem
        closeOnClick
        data-slot={`${slot}-checkbox-item`}
        {...props}
        className={row('pr-8', className)}
        onClick={choosing(props.onClick, onSelect)}
      >
        {children}
        <Menu.CheckboxItemIndicator className="absolute right-2">
          <Check size={14} strokeWidth={2} />
        </Menu.CheckboxItemIndicator>
      </Menu.CheckboxItem>
    )
  }

  const RadioGroup = (props: ComponentProps<typeof Menu.RadioGroup>) => <Menu.RadioGroup data-slot={`${slot}-radio-group`} {...props} />

  // Works like `CheckboxItem`, but the mark is at the start, inside the `pl-8` padding. Keep that
  // padding equal to `ROWS.inset`, or the two kinds of rows no longer line up.
  function RadioItem({ children, className, onSelect, ...props }: Omit<PartProps<typeof Menu.RadioItem>, 'onSelect'> & OnSelect) {
    return (
      <Menu.RadioItem
        closeOnClick
        data-slot={`${slot}-radio-item`}
        {...props}
        className={row('pl-8', className)}
        onClick={choosing(props.onClick, onSelect)}
      >
        <Menu.RadioItemIndicator className="absolute left-3">
          <Circle className="fill-current" size={7} />
        </Menu.RadioItemIndicator>
        {children}
      </Menu.RadioItem>
    )
  }

  // A plain `div` that can't be highlighted or chosen. It is muted in context menus only.
  const Label = ({ className, inset, ...props }: ComponentProps<'div'> & Inset) => (
    <div
      data-inset={inset || undefined}
      data-slot={`${slot}-label`}
      {...props}
      className={cn('px-2 pt-1.5 pb-1 text-xs font-medium', slot === 'context-menu' && 'text-muted-foreground', ROWS.inset, className)}
    />
  )

  const Separator = ({ className, ...props }: PartProps<typeof Menu.Separator>) => (
    <Menu.Separator data-slot={`${slot}-separator`} {...props} className={cn('-mx-1 my-1 h-px bg-border', className)} />
  )

  const Shortcut = ({ className, ...props }: ComponentProps<'span'>) => (
    <span
      data-slot={`${slot}-shortcut`}
      {...props}
      className={cn('ml-auto shrink-0 pl-6 text-xs text-muted-foreground tabular-nums', className)}
    />
  )

  const Sub = (props: ComponentProps<typeof Menu.SubmenuRoot>) => <Menu.SubmenuRoot {...props} />

  // The row stays highlighted while its submenu is open, also when the highlight itself has moved
  // into the submenu.
  const SubTrigger = ({ children, className, inset, ...props }: PartProps<typeof Menu.SubmenuTrigger> & Inset) => (
    <Menu.SubmenuTrigger
      data-inset={inset || undefined}
      data-slot={`${slot}-sub-trigger`}
      {...props}
      className={cn(ROWS.row, ROWS.lit, ROWS.icons, ROWS.inset, 'data-popup-open:bg-accent', className)}
    >
      {children}
      <ChevronRight className="ml-auto" size={14} />
    </Menu.SubmenuTrigger>
  )

  // `placement` goes to the positioner and the remaining props go to the panel. Placement is
  // spread after the defaults, so a caller can replace the offset and the collision padding.
  function SubContent({ className, style, ...props }: FloatingProps<typeof Menu.Popup>) {
    const [placement, panel] = splitPlacement(props)
    const chrome = useChromeCollisionPadding()
    return (
      <Menu.Portal container={usePortalContainer()}>
        {/* Aligns the first row of the submenu with the row that opened it. */}
        <Menu.Positioner alignOffset={-4} className="z-60 outline-none" collisionPadding={chrome} {...placement}>
          <Menu.Popup
            data-slot={`${slot}-sub-content`}
            {...panel}
            className={menuContentClass(className)}
            style={useAppZoomStyle(menuContentStyle(style))}
          />
        </Menu.Positioner>
      </Menu.Portal>
    )
  }

  return { Item, CheckboxItem, RadioGroup, RadioItem, Label, Separator, Shortcut, Sub, SubTrigger, SubContent }
}

/** The classes and style of a panel that is as high as fits, and scrolls beyond that. */
export const menuContentClass = (className?: string) => menuPanel('overflow-x-hidden overflow-y-auto overscroll-contain', className)
/**
 * `style` is spread last, so a caller's own `maxHeight` replaces the available height.
 */
export const menuContentStyle = (style?: CSSProperties): CSSProperties => ({ maxHeight: AVAILABLE_HEIGHT, ...style })

/** Called when a menu closes. Prevent the event's default to keep the focus from returning to the trigger. */
export type OnCloseAutoFocus = { onCloseAutoFocus?: (event: Event) => void }
/**
 * Turns an event handler into the function that Base UI asks where the focus should go: `true`
 * means the usual place, `false` means leave it alone. Without a handler it returns undefined, and
 * the default applies.
 */
export function finalFocusOf(onCloseAutoFocus: ((event: Event) => void) | undefined): (() => boolean) | undefined {
  if (!onCloseAutoFocus) return undefined
  return () => {
    // Without `cancelable`, `preventDefault` would have no effect and the result would be `true`
    // each time.
    const event = new Event('closeautofocus', { cancelable: true })
    onCloseAutoFocus(event)
    return !event.defaultPrevented
  }
}

/**
 * Taken from the item's own prop, because its event also has `preventBaseUIHandler`, which a plain
 * React event lacks.
 */
type ClickHandler = NonNullable<ComponentProps<typeof Menu.Item>['onClick']>
/**
 * Both handlers get the same event, `onClick` first, so either can keep the menu open by
 * preventing the default.
 */
const choosing =
  (onClick: ClickHandler | undefined, onSelect: OnSelect['onSelect']): ClickHandler =>
  (event) => {
    onClick?.(event)
    onSelect?.(event)
    // Base UI doesn't look at `defaultPrevented`. This call is what skips its own click handling,
    // which would close the menu, so it has to come after both handlers.
    if (event.isDefaultPrevented()) event.preventBaseUIHandler()
  }

/*
 * Builds a dropdown for choosing one string value. Select holds the value and gives the primitive
 * a table from values to texts, which lets the trigger show a text for the chosen value.
 * SelectContent places the list in a portal near the trigger, inside a column with scroll arrows
 * above and below. The parts find each other through the primitive's context, so they must be
 * rendered inside Select.
 */
import { Select as Primitive } from '@base-ui/react/select'
import { Check, ChevronDown, ChevronUp } from 'lucide-react'
import { Children, isValidElement, type ComponentProps, type ReactNode } from 'react'
import { useAppZoomStyle } from '../hooks/use-app-zoom-style.ts'
import { useChromeCollisionPadding } from '../hooks/use-chrome-collision-padding.ts'
import { usePortalContainer } from '../hooks/use-portal-container.ts'
import { cn } from '../tools/cn.ts'
import { fieldLook } from './input.tsx'
import { AVAILABLE_HEIGHT, floatingPanel, splitPlacement, type FloatingProps, type PartProps } from './primitive.tsx'

type SelectProps = Omit<ComponentProps<typeof Primitive.Root<string>>, 'onValueChange' | 'multiple'> & {
  /**
   * Gets strings only. Select drops a change to null, so a cleared selection isn't reported here.
   */
  onValueChange?: (value: string) => void
}

/** The trigger shows the text of the selected item. If a component of its own renders the items, pass their texts in `items`. */
export const Select = ({ children, items, onValueChange, ...props }: SelectProps) => (
  <Primitive.Root<string>
    items={items ?? wordsOfItems(children)}
    {...props}
    onValueChange={(value) => value !== null && onValueChange?.(value)}
  >
    {children}
  </Primitive.Root>
)

/** The text of each item inside, by its value. */
function wordsOfItems(children: ReactNode): Record<string, ReactNode> {
  // If two items have the same value, the text of the later one wins.
  const words: Record<string, ReactNode> = {}
  Children.forEach(children, (child) => {
    // Plain text, numbers and empty children have nothing to look into.
    if (!isValidElement<{ value?: unknown; children?: ReactNode }>(child)) return
    // Items are recognised by their component, and anything else is searched through its
    // `children` prop. A fragment around an item with the value "a" and the text "Apple" gives {
    // a: 'Apple' }. What a custom component renders by itself can't be seen from here, which is
    // why Select also accepts `items`.
    if (child.type === SelectItem && typeof child.props.value === 'string') words[child.props.value] = child.props.children
    else Object.assign(words, wordsOfItems(child.props.children))
  })
  return words
}

/**
 * `size` sets the height, 8 units for `sm` and 9 otherwise, and is also written to `data-size` so
 * that styles elsewhere can match on it.
 */
export const SelectTrigger = ({
  children,
  className,
  size = 'default',
  ...props
}: PartProps<typeof Primitive.Trigger> & { size?: 'default' | 'sm' }) => (
  <Primitive.Trigger
    data-size={size}
    data-slot="select-trigger"
    {...props}
    className={fieldLook(
      'flex w-fit max-w-full items-center justify-between gap-2 px-2.5 whitespace-nowrap select-none data-placeholder:text-muted-foreground',
      size === 'sm' ? 'h-8' : 'h-9',
      className,
    )}
  >
    {children}
    <ChevronDown className="shrink-0 opacity-50" size={14} />
  </Primitive.Trigger>
)

/**
 * Cuts a long text off with an ellipsis, so that it doesn't push the trigger's arrow out.
 */
export const SelectValue = ({ className, ...props }: PartProps<typeof Primitive.Value>) => (
  <Primitive.Value data-slot="select-value" {...props} className={cn('truncate', className)} />
)

export function SelectContent({ children, className, style, ...props }: FloatingProps<typeof Primitive.Popup> & { position?: 'popper' }) {
  // `position` is taken out here so that it doesn't reach the popup. Placement props that are
  // undefined are missing from `placement`, so spreading it keeps the defaults below: without a
  // `sideOffset` the gap stays 4, and with 8 it becomes 8.
  const [placement, { position: _, ...panel }] = splitPlacement(props)
  // The default distance from the window's edges. A `collisionPadding` from the caller replaces it
  // as a whole, and the two are not merged.
  const chrome = useChromeCollisionPadding()
  // The list is at least as wide as its trigger. The width is divided by the zoom because it
  // counts in the panel's own pixels: a trigger of 200px at a zoom of 1.25 gives 160px. The
  // caller's `style` comes last and can replace both limits.
  return (
    <Primitive.Portal container={usePortalContainer()}>
      <Primitive.Positioner
        alignItemWithTrigger={false}
        className="z-60 outline-none"
        collisionPadding={chrome}
        sideOffset={4}
        {...placement}
      >
        <Primitive.Popup
          data-slot="select-content"
          {...panel}
          className={floatingPanel('flex flex-col text-sm wrap-anywhere select-none', className)}
          style={useAppZoomStyle({ maxHeight: AVAILABLE_HEIGHT, minWidth: 'calc(var(--anchor-width) / var(--content-zoom, 1))', ...style })}
        >
          <SelectScrollUpButton />
          {/* The scroll padding keeps a row that is selected by keyboard from hiding behind the arrows at the ends of the list. */}
          <Primitive.List className="min-h-0 scroll-py-6 overflow-y-auto overscroll-contain p-1">{children}</Primitive.List>
          <SelectScrollDownButton />
        </Primitive.Popup>
      </Primitive.Positioner>
    </Primitive.Portal>
  )
}

/**
 * The padding on the right keeps room for the check mark. The mark is positioned absolutely, so
 * the text doesn't move when the item is selected.
 */
export const SelectItem = ({ children, className, ...props }: PartProps<typeof Primitive.Item>) => (
  <Primitive.Item
    data-slot="select-item"
    {...props}
    className={cn(
      'relative flex min-h-7 cursor-default items-center gap-2 rounded-sm py-1 pr-8 pl-2 outline-none data-highlighted:bg-accent',
      'data-disabled:cursor-not-allowed data-disabled:opacity-50 [&_svg]:pointer-events-none',
      className,
    )}
  >
    <Primitive.ItemText>{children}</Primitive.ItemText>
    <Primitive.ItemIndicator className="absolute right-2" data-slot="select-item-indicator">
      <Check size={14} strokeWidth={2} />
    </Primitive.ItemIndicator>
  </Primitive.Item>
)

/**
 * The negative margin cancels the list's padding, so that the line reaches both edges of the
 * panel.
 */
export const SelectSeparator = ({ className, ...props }: PartProps<typeof Primitive.Separator>) => (
  <Primitive.Separator data-slot="select-separator" {...props} className={cn('-mx-1 my-1 h-px bg-border', className)} />
)

/**
 * The background is opaque so that rows don't show through the arrows. The height of 5 units must
 * stay below the list's scroll padding of 6, or a row selected by keyboard could end up behind an
 * arrow.
 */
const ARROW = 'z-1 flex h-5 w-full cursor-default items-center justify-center rounded-lg bg-popover text-muted-foreground'
const SelectScrollUpButton = ({ className, ...props }: PartProps<typeof Primitive.ScrollUpArrow>) => (
  <Primitive.ScrollUpArrow data-slot="select-scroll-up-button" {...props} className={cn(ARROW, 'top-0', className)}>
    <ChevronUp size={14} />
  </Primitive.ScrollUpArrow>
)
const SelectScrollDownButton = ({ className, ...props }: PartProps<typeof Primitive.ScrollDownArrow>) => (
  <Primitive.ScrollDownArrow data-slot="select-scroll-down-button" {...props} className={cn(ARROW, 'bottom-0', className)}>
    <ChevronDown size={14} />
  </Primitive.ScrollDownArrow>
)

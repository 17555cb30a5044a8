/*
 * Lays out a sidebar next to the main area and shares whether it is open. SidebarProvider works
 * that out and puts it in a context, which SidebarInset and SidebarMenuButton read, so both must
 * be inside a provider. The other parts coordinate through data attributes that the classes match
 * on: a menu item, for example, finds its button and action by `data-sidebar`. Renaming such an
 * attribute breaks the styles without a type error.
 */
import { useRender } from '@base-ui/react/use-render'
import type { VariantProps } from 'class-variance-authority'
import { createContext, useContext, useMemo, useState, type ComponentProps, type CSSProperties } from 'react'
import { classVariants, cn } from '../tools/cn.ts'
import { Input } from './input.tsx'
import { drawnAs, type AsChild } from './primitive.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from './tooltip.tsx'

/**
 * Both fields say the same thing. `state` is the form that is written into `data-state`, and
 * SidebarProvider derives it from `open`, so the two can't disagree.
 */
type SidebarState = { open: boolean; state: 'expanded' | 'collapsed' }
/**
 * There is no default state, so that `useSidebar` can notice a missing provider and throw.
 */
const SidebarContext = createContext<SidebarState | undefined>(undefined)

function useSidebar(): SidebarState {
  const sidebar = useContext(SidebarContext)
  if (!sidebar) throw new Error('useSidebar must be used within a SidebarProvider')
  return sidebar
}

type SidebarProviderProps = ComponentProps<'div'> & { defaultOpen?: boolean; open?: boolean }

/** Sets the width of a sidebar, and tells its parts whether it is open. Pass `open` to control that. */
export function SidebarProvider({ className, defaultOpen = true, open: givenOpen, style, ...props }: SidebarProviderProps) {
  // Only the first `defaultOpen` counts, and later changes to it have no effect. Nothing in the
  // provider changes this value, so a sidebar that should open and close needs `open`.
  const [firstOpen] = useState(defaultOpen)
  // `false` counts as given here. Only a missing `open` falls back to the first value.
  const open = givenOpen ?? firstOpen
  // Keeps the same object until `open` changes. A new one on each render would make all readers of
  // the context render again.
  const sidebar = useMemo<SidebarState>(() => ({ open, state: open ? 'expanded' : 'collapsed' }), [open])
  // The cast is needed because the type of `style` doesn't know custom properties. The caller's
  // `style` is spread after these and can set other widths.
  const widths = { '--sidebar-width': '250px', '--sidebar-width-icon': '3rem' } as CSSProperties
  return (
    <SidebarContext value={sidebar}>
      <div
        data-slot="sidebar-wrapper"
        {...props}
        className={cn('group/sidebar-wrapper flex min-h-svh w-full has-data-[variant=inset]:bg-shell', className)}
        style={{ ...widths, ...style }}
      />
    </SidebarContext>
  )
}

/**
 * Scrolls its content, except inside an element with `data-collapsible="icon"`, where overflow is
 * hidden.
 */
export const SidebarContent = ({ className, ...props }: ComponentProps<'div'>) => (
  <div
    data-sidebar="content"
    data-slot="sidebar-content"
    {...props}
    className={cn('flex min-h-0 flex-1 flex-col gap-2 overflow-auto in-data-[collapsible=icon]:overflow-hidden', className)}
  />
)

export const SidebarInput = ({ className, ...props }: ComponentProps<typeof Input>) => (
  <Input data-sidebar="input" data-slot="sidebar-input" {...props} className={cn('h-8 w-full bg-background', className)} />
)

/** The main area. Next to an inset sidebar it looks like a separate card. */
export const SidebarInset = ({ className, ...props }: ComponentProps<'main'>) => {
  // Written to `data-state`, which decides the left margin next to an inset sidebar: none while it
  // is expanded, 2 units while it is collapsed. The `peer` classes only match if the sidebar is an
  // earlier sibling marked as a peer.
  const { state } = useSidebar()
  return (
    <main
      data-slot="sidebar-inset"
      data-state={state}
      {...props}
      className={cn(
        'relative flex w-full min-w-0 flex-1 flex-col bg-background',
        'md:peer-data-[variant=inset]:m-2 md:peer-data-[variant=inset]:ml-0 md:peer-data-[variant=inset]:rounded-xl md:peer-data-[variant=inset]:shadow-sm',
        'md:peer-data-[variant=inset]:data-[state=collapsed]:ml-2',
        className,
      )}
    />
  )
}

export const SidebarMenu = ({ className, ...props }: ComponentProps<'ul'>) => (
  <ul data-sidebar="menu" data-slot="sidebar-menu" {...props} className={cn('flex w-full min-w-0 flex-col gap-px', className)} />
)

/** An item of the sidebar. Its button leaves space for the item's action while that is visible. */
export const SidebarMenuItem = ({ className, ...props }: ComponentProps<'li'>) => (
  <li
    data-sidebar="menu-item"
    data-slot="sidebar-menu-item"
    {...props}
    className={cn(
      'group/menu-item relative',
      'hover:has-data-[sidebar=menu-action]:*:data-[sidebar=menu-button]:pr-8 focus-within:has-data-[sidebar=menu-action]:*:data-[sidebar=menu-button]:pr-8',
      'has-[[data-sidebar=menu-action][aria-expanded=true]]:*:data-[sidebar=menu-button]:pr-8',
      className,
    )}
  />
)

/**
 * A label is only shortened with an ellipsis if it is a span and the button's last child. The
 * active look depends on `data-active` being "true", which SidebarMenuButton sets from `isActive`.
 */
const sidebarMenuButtonVariants = classVariants(
  [
    'peer/menu-button flex w-full min-w-0 items-center gap-2 overflow-hidden px-2 text-left text-soft-foreground -outline-offset-3 transition-[background-color,color] select-none',
    'hover:bg-accent hover:text-foreground disabled:cursor-not-allowed disabled:opacity-50 [&>span:last-child]:truncate [&>svg]:shrink-0 [&>svg]:text-muted-foreground',
    // The active item has the colour of the page.
    'data-[active=true]:bg-background data-[active=true]:font-medium data-[active=true]:text-foreground data-[active=true]:shadow-xs-soft',
  ],
  {
    variants: {
      variant: { default: '', outline: 'inset-ring inset-ring-input' },
      size: { default: 'h-7 rounded-sm text-sm', sm: 'h-6 rounded-sm text-xs', lg: 'h-10 rounded-md text-sm' },
    },
    defaultVariants: { variant: 'default', size: 'default' },
  },
)

type SidebarMenuButtonProps = ComponentProps<'button'> &
  VariantProps<typeof sidebarMenuButtonVariants> &
  AsChild & {
    isActive?: boolean
    /** Shown while the sidebar is collapsed to its icons. */
    tooltip?: string | ComponentProps<typeof TooltipContent>
  }

export function SidebarMenuButton({
  asChild,
  children,
  className,
  isActive = false,
  ref,
  size,
  tooltip,
  variant,
  ...props
}: SidebarMenuButtonProps) {
  // With `asChild`, the single child becomes the button's element and keeps its own children. That
  // is why `children` is only passed below when there is no such element: otherwise the child
  // would end up inside itself.
  const drawn = drawnAs(asChild, children)
  // The fixed attributes come after the caller's props, so these can't replace them and the
  // classes that match on them keep working.
  const button = useRender({
    render: drawn.render,
    defaultTagName: 'button',
    ref,
    props: {
      ...props,
      'data-sidebar': 'menu-button',
      'data-slot': 'sidebar-menu-button',
      'data-active': isActive,
      'data-size': size ?? 'default',
      className: sidebarMenuButtonVariants({ variant, size, className }),
      ...(drawn.render ? {} : { children }),
    },
  })
  // This hook must stay above the early return, so that the order of hooks is the same with and
  // without a tooltip.
  const { state } = useSidebar()
  if (!tooltip) return button
  // While the sidebar is expanded the tooltip is disabled rather than left out. The button keeps
  // its place in the tree and isn't mounted again when the sidebar collapses. A string becomes the
  // tooltip's content, and an object can also replace `align` and `side`.
  return (
    <Tooltip disabled={state !== 'collapsed'}>
      <TooltipTrigger asChild>{button}</TooltipTrigger>
      <TooltipContent align="center" side="right" {...(typeof tooltip === 'string' ? { children: tooltip } : tooltip)} />
    </Tooltip>
  )
}

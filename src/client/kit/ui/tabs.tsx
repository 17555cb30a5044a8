/*
 * Shows one of several panels, chosen by a row of tabs. The root holds the selected value, and the
 * primitive matches each trigger with the panel of the same `value`, so triggers and panels must
 * be inside Tabs.
 */
import { Tabs as Primitive } from '@base-ui/react/tabs'
import { cn } from '../tools/cn.ts'
import { withAttributes, type PartProps } from './primitive.tsx'

export const Tabs = ({ className, ...props }: PartProps<typeof Primitive.Root>) => (
  <Primitive.Root data-slot="tabs" {...props} className={cn('flex flex-col gap-2', className)} />
)

/**
 * Moving to a tab with the arrow keys also selects it. The prop comes before the caller's, so
 * `activateOnFocus={false}` turns that off.
 */
export const TabsList = ({ className, ...props }: PartProps<typeof Primitive.List>) => (
  <Primitive.List
    activateOnFocus
    data-slot="tabs-list"
    {...props}
    className={cn('inline-flex h-9 w-fit items-center rounded-md bg-secondary p-0.5', className)}
  />
)

/**
 * `data-state` is computed from the primitive's state at each render, while the classes here use
 * the primitive's own `data-active`.
 */
export const TabsTrigger = ({ className, ...props }: PartProps<typeof Primitive.Tab>) => (
  <Primitive.Tab
    data-slot="tabs-trigger"
    {...props}
    className={cn(
      'inline-flex h-[calc(100%-1px)] flex-1 items-center justify-center gap-1.5 rounded-sm px-2.5 text-sm whitespace-nowrap text-muted-foreground transition-colors select-none',
      'hover:text-foreground data-active:bg-background data-active:font-medium data-active:text-foreground data-active:shadow-xs-soft',
      'data-disabled:cursor-not-allowed data-disabled:opacity-50 [&_svg]:pointer-events-none',
      className,
    )}
    render={withAttributes(<button type="button" />, ({ active }: { active: boolean }) => ({
      'data-state': active ? 'active' : 'inactive',
    }))}
  />
)

/**
 * Takes the space that the tab row leaves in the column.
 */
export const TabsContent = ({ className, ...props }: PartProps<typeof Primitive.Panel>) => (
  <Primitive.Panel data-slot="tabs-content" {...props} className={cn('flex-1 outline-none', className)} />
)

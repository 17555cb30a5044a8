/*
 * Wraps the Base UI collapsible in a root, a trigger and a panel. The trigger and the panel must
 * be inside the root, which holds the open state they share. In all three, the caller's props come
 * after `data-slot` and can replace it.
 */
import { Collapsible as Primitive } from '@base-ui/react/collapsible'
import { cn } from '../tools/cn.ts'
import { drawnAs, openness, withAttributes, type AsChild, type PartProps } from './primitive.tsx'

export const Collapsible = (props: PartProps<typeof Primitive.Root>) => <Primitive.Root data-slot="collapsible" {...props} />

export function CollapsibleTrigger({ asChild, children, className, ...props }: PartProps<typeof Primitive.Trigger> & AsChild) {
  // `children` was taken out of the props, so the fallback button must contain it or the trigger
  // would be empty. `type="button"` keeps a press from submitting a surrounding form.
  const element = drawnAs(asChild, children).render ?? <button type="button">{children}</button>
  return (
    <Primitive.Trigger
      data-slot="collapsible-trigger"
      {...props}
      className={cn('cursor-default rounded-sm select-none', className)}
      render={withAttributes(element, openness)}
    />
  )
}

/** `animated` animates the height while opening and closing. */
export const CollapsibleContent = ({
  animated = false,
  className,
  ...props
}: PartProps<typeof Primitive.Panel> & { animated?: boolean }) => (
  <Primitive.Panel
    data-slot="collapsible-content"
    {...props}
    className={cn(
      animated &&
        'h-(--collapsible-panel-height) overflow-hidden transition-[height] duration-(--time-settle) data-ending-style:h-0 data-starting-style:h-0',
      className,
    )}
  />
)

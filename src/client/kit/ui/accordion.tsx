/*
 * Gives the parts of Base UI's accordion the app's look. The primitives keep track of which items
 * are open and tell the parts by data attributes, which the classes here react to. In each part a
 * caller's `className` is merged with the built-in classes instead of replacing them, while the
 * `data-slot` stands before the props and can be overridden.
 */
import { Accordion as Primitive } from '@base-ui/react/accordion'
import { ChevronDown } from 'lucide-react'
import { cn } from '../tools/cn.ts'
import type { PartProps } from './primitive.tsx'

export const Accordion = (props: PartProps<typeof Primitive.Root>) => <Primitive.Root data-slot="accordion" {...props} />

/**
 * Each item draws the line below itself, and the last one leaves it out.
 */
export const AccordionItem = ({ className, ...props }: PartProps<typeof Primitive.Item>) => (
  <Primitive.Item data-slot="accordion-item" {...props} className={cn('border-b border-border last:border-b-0', className)} />
)

/**
 * The props and the class go to the button, not to the heading around it. The `group` class lets
 * the arrow see the button's `data-panel-open` and turn by 180 degrees, so it has to stay on the
 * same element as that attribute.
 */
export const AccordionTrigger = ({ children, className, ...props }: PartProps<typeof Primitive.Trigger>) => (
  <Primitive.Header className="flex">
    <Primitive.Trigger
      data-slot="accordion-trigger"
      {...props}
      className={cn(
        'group flex flex-1 items-start justify-between gap-4 rounded-md py-4 text-left text-sm font-medium not-data-disabled:hover:underline',
        'data-disabled:cursor-not-allowed data-disabled:opacity-50',
        className,
      )}
    >
      {children}
      <ChevronDown className="shrink-0 text-muted-foreground transition-transform duration-(--time-settle) group-data-panel-open:rotate-180" />
    </Primitive.Trigger>
  </Primitive.Header>
)

/** Only clips while opening and closing, so that focus rings at the edge of open content aren't cut. */
export const AccordionContent = ({ children, className, ...props }: PartProps<typeof Primitive.Panel>) => (
  <Primitive.Panel
    className={cn(
      'h-(--accordion-panel-height) text-sm transition-[height,overflow] transition-discrete duration-(--time-settle)',
      'data-ending-style:h-0 data-ending-style:overflow-hidden data-starting-style:h-0 data-starting-style:overflow-hidden',
    )}
    data-slot="accordion-content"
    {...props}
  >
    <div className={cn('pb-4', className)}>{children}</div>
  </Primitive.Panel>
)

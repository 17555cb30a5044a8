import { Switch as Primitive } from '@base-ui/react/switch'
import { cn } from '../tools/cn.ts'
import type { PartProps } from './primitive.tsx'

/** A label after it looks disabled along with the switch. */
export const Switch = ({ className, ...props }: PartProps<typeof Primitive.Root>) => (
  <Primitive.Root
    data-slot="switch"
    {...props}
    className={cn(
      'peer inline-flex h-5 w-8.5 shrink-0 items-center rounded-full bg-input p-0.5 transition-colors',
      'data-checked:bg-primary data-disabled:cursor-not-allowed data-disabled:opacity-50',
      className,
    )}
  >
    <Primitive.Thumb
      className="block size-4 rounded-full bg-white shadow-xs-soft transition-transform data-checked:translate-x-[calc(100%-2px)]"
      data-slot="switch-thumb"
    />
  </Primitive.Root>
)

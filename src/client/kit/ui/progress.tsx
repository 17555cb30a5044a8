import { Progress as Primitive } from '@base-ui/react/progress'
import { cn } from '../tools/cn.ts'
import type { PartProps } from './primitive.tsx'

/** `value` is from 0 to 100. Say what it measures with `aria-label` or `aria-labelledby`. */
export const Progress = ({ className, value, ...props }: Omit<PartProps<typeof Primitive.Root>, 'value'> & { value?: number | null }) => (
  <Primitive.Root
    data-slot="progress"
    {...props}
    className={cn('h-2 w-full overflow-hidden rounded-full bg-accent', className)}
    value={value ?? null}
  >
    <div
      className="size-full rounded-full bg-primary transition-transform duration-(--time-settle)"
      data-slot="progress-indicator"
      style={{ transform: `translateX(-${100 - (value ?? 0)}%)` }}
    />
  </Primitive.Root>
)

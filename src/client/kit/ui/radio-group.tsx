/*
 * Draws a set of radio buttons from which one string value is picked. RadioGroup holds the value
 * and reports changes, and the items inside it take their box from the same `choiceBox` helper as
 * the checkbox, made round by an added class.
 */
import { Radio } from '@base-ui/react/radio'
import { RadioGroup as Primitive } from '@base-ui/react/radio-group'
import { cn } from '../tools/cn.ts'
import { choiceBox } from './checkbox.tsx'
import type { PartProps } from './primitive.tsx'

type RadioGroupProps = Omit<PartProps<typeof Primitive>, 'value' | 'defaultValue' | 'onValueChange'> & {
  value?: string
  defaultValue?: string
  onValueChange?: (value: string) => void
}

/**
 * The primitive's handler is wrapped so that the caller gets the value alone, without the further
 * arguments of the event.
 */
export const RadioGroup = ({ className, onValueChange, ...props }: RadioGroupProps) => (
  <Primitive<string>
    data-slot="radio-group"
    {...props}
    className={cn('grid gap-3', className)}
    onValueChange={(value) => onValueChange?.(value)}
  />
)

export const RadioGroupItem = ({ className, ...props }: PartProps<typeof Radio.Root>) => (
  <Radio.Root data-slot="radio-group-item" {...props} className={choiceBox('rounded-full', className)}>
    <Radio.Indicator className="size-1.5 rounded-full bg-current" data-slot="radio-group-indicator" />
  </Radio.Root>
)

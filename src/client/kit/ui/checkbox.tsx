/*
 * Wraps Base UI's checkbox so that its two props for checked and mixed become a single value with
 * three states. `Checkbox` splits that value on the way in, and reports the state to styles and
 * tests as `data-state`. The look of the box itself comes from `choiceBox`, which also serves
 * radio buttons.
 */
import { Checkbox as Primitive } from '@base-ui/react/checkbox'
import { Check, Minus } from 'lucide-react'
import { cn } from '../tools/cn.ts'
import { withAttributes, type PartProps } from './primitive.tsx'

/** "indeterminate" is for a checkbox that represents several others of which only some are checked. */
export type CheckedState = boolean | 'indeterminate'
/**
 * Leaves out the primitive's own versions of these props, so that a caller can't set a mixed state
 * that contradicts `checked`.
 */
type CheckboxProps = Omit<PartProps<typeof Primitive.Root>, 'checked' | 'defaultChecked' | 'indeterminate' | 'onCheckedChange'> & {
  /**
   * When left undefined, the box keeps its own state, starting from `defaultChecked`.
   */
  checked?: CheckedState
  defaultChecked?: boolean
  onCheckedChange?: (checked: CheckedState) => void
}

/** The background and border of checked boxes and radio buttons. */
export const choiceBox = (...classes: (string | undefined)[]) =>
  cn(
    'relative grid size-4 shrink-0 place-items-center bg-card inset-ring inset-ring-input transition-colors',
    'data-checked:bg-brand data-checked:text-brand-foreground data-checked:inset-ring-0',
    'data-disabled:cursor-not-allowed data-disabled:opacity-50',
    'aria-invalid:inset-ring-destructive aria-invalid:outline-destructive/50',
    ...classes,
  )

export function Checkbox({ checked, className, onCheckedChange, ...props }: CheckboxProps) {
  // A mixed box is passed on as unchecked plus indeterminate. That is why `data-state` tests for
  // indeterminate first: "indeterminate" arrives as false and true, and would otherwise read
  // "unchecked". An undefined value stays undefined, which leaves the box uncontrolled.
  const isMixed = checked === 'indeterminate'
  return (
    <Primitive.Root
      data-slot="checkbox"
      {...props}
      checked={isMixed ? false : checked}
      className={choiceBox(
        'rounded-xs data-indeterminate:bg-brand data-indeterminate:text-brand-foreground data-indeterminate:inset-ring-0',
        className,
      )}
      indeterminate={isMixed}
      onCheckedChange={(next) => onCheckedChange?.(next)}
      render={withAttributes(<span />, (state: Primitive.Root.State) => ({
        'data-state': state.indeterminate ? 'indeterminate' : state.checked ? 'checked' : 'unchecked',
      }))}
    >
      <Primitive.Indicator data-slot="checkbox-indicator">
        {isMixed ? <Minus size={12} strokeWidth={2} /> : <Check size={12} strokeWidth={2} />}
      </Primitive.Indicator>
    </Primitive.Root>
  )
}

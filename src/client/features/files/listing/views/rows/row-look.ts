import { classVariants } from '../../../../../kit/tools/cn.ts'

/**
 * The style of a row, which is 30 pixels high, for each of its states: hovered, selected, open, with an open menu, or about to receive a
 * drop.
 */
export const rowLook = classVariants(
  'group/row relative h-7.5 cursor-default items-center rounded-sm text-start text-sm -outline-offset-3 select-none',
  {
    variants: {
      state: {
        rest: 'hover:bg-accent',
        /** Open further to the right in the columns. */
        trail: 'bg-accent',
        picked: 'bg-brand-soft',
      },
      isMarked: { true: 'inset-ring-2 inset-ring-ring', false: '' },
    },
  },
)

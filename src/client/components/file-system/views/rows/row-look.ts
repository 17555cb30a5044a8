import { classVariants } from '../../../../lib/cn.ts'

/** A row of a listing, 30 pixels high: under the pointer, picked, with its file or its menu open, or where a drag would drop. */
export const rowLook = classVariants(
  'group/row relative h-7.5 cursor-default items-center rounded-sm text-start text-sm -outline-offset-3 select-none',
  {
    variants: {
      state: {
        rest: 'hover:bg-accent',
        /** Open further on in the trail of columns. */
        trail: 'bg-accent',
        picked: 'bg-brand-soft',
      },
      isMarked: { true: 'inset-ring-2 inset-ring-ring', false: '' },
    },
  },
)

import { cva } from 'class-variance-authority'
import { clsx, type ClassValue } from 'clsx'
import { extendTailwindMerge } from 'tailwind-merge'

const SOFT = ['xs', 'sm', 'md', 'lg', 'xl', '2xl', '3xl'].map((size) => `${size}-soft`)

/** Knows the look's own sizes and shadows: it would take them for colours and leave them beside what replaces them. */
const merge = extendTailwindMerge({
  extend: { theme: { text: ['2xs', 'read'], shadow: [...SOFT, 'float-sm', 'float-md', 'float-lg'] } },
})

/** Joins class names; of two that contradict each other the later one stays. */
export const cn = (...classes: ClassValue[]): string => merge(clsx(classes))

/** A table of class lists by variant. The caller's own classes come last and win. */
export const classVariants: typeof cva = (base, config) => {
  const table = cva(base, config)
  return (props) => cn(table(props))
}

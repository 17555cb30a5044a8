import { cva } from 'class-variance-authority'
import { clsx, type ClassValue } from 'clsx'
import { extendTailwindMerge } from 'tailwind-merge'

const SOFT = ['xs', 'sm', 'md', 'lg', 'xl', '2xl', '3xl'].map((size) => `${size}-soft`)

/**
 * Without the names of the app's own sizes and shadows, `twMerge` would take them for colours, and keep them next to the classes that
 * replace them.
 */
const merge = extendTailwindMerge({
  extend: { theme: { text: ['2xs', 'read'], shadow: [...SOFT, 'float-sm', 'float-md', 'float-lg'] } },
})

/** Joins class names. If two contradict each other, the later one counts. */
export const cn = (...classes: ClassValue[]): string => merge(clsx(classes))

/** Defines class names by variant. The caller's own classes come last and take precedence. */
export const classVariants: typeof cva = (base, config) => {
  const table = cva(base, config)
  return (props) => cn(table(props))
}

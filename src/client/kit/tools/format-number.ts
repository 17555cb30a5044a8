import { displayLocale } from './display-locale.ts'

const NUMBER = new Intl.NumberFormat(displayLocale)

/** Formats a whole number with grouped digits: "12,480". */
export const formatNumber = (value: number): string => NUMBER.format(value)

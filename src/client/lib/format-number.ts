import { displayLocale } from './display-locale.ts'

const NUMBER = new Intl.NumberFormat(displayLocale)

/** A whole number with its digits in groups: "12,480". */
export const formatNumber = (value: number): string => NUMBER.format(value)

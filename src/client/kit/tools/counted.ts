import { formatNumber } from './format-number.ts'

/** Returns a count with its noun: "1 request", "2,000 requests". */
export const counted = (count: number, one: string, several = `${one}s`): string => `${formatNumber(count)} ${count === 1 ? one : several}`

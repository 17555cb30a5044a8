/** A count with its noun, as in "1 file" and "2 files". The number is as in code: for logs, for agents, and where it stays small. */
export const counted = (count: number, noun: string): string => `${count} ${noun}${count === 1 ? '' : 's'}`

import { foldMarks } from '@tesselwick/shared/folding.ts'

/** What stands between the groups of a long number, as in "1.250,00", "1,250.00", "1’250" and "1 250". */
const GROUP_MARK = String.raw`(?:[.,'\s](?=\d{3}(?!\d)))?`

/** Returns whether a cell holds the words. Digits are also found where marks group them by thousands. */
export function cellFinder(words: string): (text: string) => boolean {
  const parts = foldMarks(words)
    .split(/(?<=\d)(?=\d)/)
    .map((part) => RegExp.escape(part))
  const pattern = new RegExp(parts.join(GROUP_MARK), 'i')
  return (text) => pattern.test(foldMarks(text))
}

import { useMemo } from 'react'
import { FuzzyHighlight } from '../../../../kit/ui/fuzzy-highlight.tsx'
import { wordRanges } from '@tesselwick/shared/word-ranges.ts'

/** A text with the searched words highlighted. */
export function Marked({ search, text }: { search: string; text: string }) {
  const ranges = useMemo(() => (search ? wordRanges(text, search) : undefined), [search, text])
  return <FuzzyHighlight matchClassName="rounded-xs bg-brand-soft text-foreground" ranges={ranges} text={text} />
}

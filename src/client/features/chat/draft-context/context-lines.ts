import { fileHref } from '../../../../shared/screen-routes.ts'
import { tabIdentityOf } from '../../../../shared/tab-identity.ts'
import type { Draft, DraftContext, DraftPath } from '../../../../shared/drafts.ts'

/** The key of a context line. Lines with the same key mean the same thing, however they are written. */
export function lineKeyOf(line: DraftContext): string {
  switch (line.kind) {
    case 'chat':
      return `chat:${line.chat}`
    case 'link':
      return `link:${URL.parse(line.url)?.href ?? line.url}`
    default:
      return pathKeyOf(line.path)
  }
}

export const pathKeyOf = (path: string): string => tabIdentityOf(fileHref(path)) ?? path

export const isPathLine = (line: DraftContext): line is DraftPath => 'path' in line

/** Adds context lines to a draft, without duplicates. Returns the same draft if it already has them all. */
export function withContextLines(draft: Draft, lines: readonly DraftContext[]): Draft {
  const known = new Set(draft.context?.map(lineKeyOf))
  const added = lines.filter((line) => {
    const isNew = !known.has(lineKeyOf(line))
    known.add(lineKeyOf(line))
    return isNew
  })
  return added.length ? { ...draft, context: [...(draft.context ?? []), ...added] } : draft
}

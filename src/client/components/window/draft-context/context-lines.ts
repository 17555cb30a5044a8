import { fileHref } from '../../../../shared/screen-routes.ts'
import { tabIdentityOf } from '../../../../shared/tab-identity.ts'
import type { Draft, DraftContext, DraftPath } from '../../../../shared/drafts.ts'

/** Two lines of a draft's context are one when their keys agree, however each is spelled. */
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

/** The draft with further things to go with it, each once; the same draft when it has them all. */
export function withContextLines(draft: Draft, lines: readonly DraftContext[]): Draft {
  const known = new Set(draft.context?.map(lineKeyOf))
  const added = lines.filter((line) => {
    const isNew = !known.has(lineKeyOf(line))
    known.add(lineKeyOf(line))
    return isNew
  })
  return added.length ? { ...draft, context: [...(draft.context ?? []), ...added] } : draft
}

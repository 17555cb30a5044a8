import type { ToolPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { toolLook, type WorkKind } from '@tesselwick/workspace/lib/transcript/tools.ts'
import { nameOf } from '@tesselwick/workspace/lib/transcript/written-file.ts'
import { fileOf, toolOf } from './call-fields.ts'

/** How many kinds of work a fold's one line names. */
export const SUMMARY_FACTS = 3

/** What a stretch of work came to: "ran 3 commands", "edited plan.md", and how much more there was. */
export function workFoldFacts(calls: readonly ToolPart[]): string[] {
  const kinds = Map.groupBy(calls, (call) => kindOf(toolOf(call)))
  const all = Array.from(kinds).flatMap(([kind, same]) => (kind ? [{ kind, same }] : []))
  const more = all.slice(SUMMARY_FACTS).reduce((count, { same }) => count + same.length, 0)
  const facts = all.slice(0, SUMMARY_FACTS).map(({ kind, same }) => fact(kind, same))
  return more ? [...facts, `and ${more} more ${more === 1 ? 'step' : 'steps'}`] : facts
}

export const kindOf = (tool: string): WorkKind | undefined => toolLook(tool).work

export function fact(kind: WorkKind, calls: readonly ToolPart[]): string {
  const count = calls.length
  const times = count === 1 ? '' : ` ${count} times`
  switch (kind) {
    case 'bash':
      return count === 1 ? 'ran a command' : `ran ${count} commands`
    case 'generate_image':
      return count === 1 ? 'made an image' : `made ${count} images`
    case 'load_skill':
      return count === 1 ? 'loaded a skill' : `loaded ${count} skills`
    case 'web_fetch':
      return count === 1 ? 'opened a page' : `opened ${count} pages`
    case 'web_search':
      return `searched the web${times}`
    case 'read_file':
      return `read ${filesIn(calls)}`
    case 'edit_file': {
      const verb = calls.every((call) => toolOf(call) === 'write_file') ? 'wrote' : 'edited'
      return `${verb} ${filesIn(calls)}${distinctFiles(calls).length === 1 ? times : ''}`
    }
  }
}

const distinctFiles = (calls: readonly ToolPart[]) => [...new Set(calls.flatMap((call) => fileOf(call) ?? []))]

/** The one file by its name, several by their number. However often a file was touched, it is one. */
function filesIn(calls: readonly ToolPart[]): string {
  const files = distinctFiles(calls)
  if (files.length === 1) return nameOf(files[0])
  return files.length ? `${files.length} files` : 'a file'
}

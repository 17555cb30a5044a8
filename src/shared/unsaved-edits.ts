import { z } from 'zod'
import { TextEditSchema } from './text-edits.ts'

/** Edits to one version of a file that haven't been saved to it. */
export const UnsavedEditsSchema = z.object({
  id: z.uuid(),
  /** The file's path. Editors whose edits have a format of their own put their kind before it. */
  hostPath: z.string(),
  /** The text to which the edits were made, if it is worth storing. */
  base: z.string().optional(),
  baseVersion: z.string(),
  /** In the format of the editor that made them. */
  edits: z.unknown(),
  /** What a save would write: the whole text, or the changes to the text of `baseVersion`. Missing if it wouldn't hold all of the edits. */
  content: z.union([z.string(), z.array(TextEditSchema)]).optional(),
})
export type KeptEdits = z.infer<typeof UnsavedEditsSchema>

/** What editors whose edits have a format of their own put before the file's path. */
const KINDS = ['table:', 'drawing:', 'page editor: ']

/** All names under which editors keep edits of a file. */
export const keptNamesOf = (path: string): string[] => ['', ...KINDS].map((kind) => kind + path)

/** Splits the name under which edits are kept into the editor's kind, if any, and the file's path. */
export function partsOfKeptName(name: string): { kind: string; path: string } {
  const kind = KINDS.find((known) => name.startsWith(known)) ?? ''
  return { kind, path: name.slice(kind.length) }
}

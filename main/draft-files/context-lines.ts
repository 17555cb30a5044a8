import path from 'node:path'
import { tesselwickAddress, tesselwickLinkOf } from '@tesselwick/shared/app-links.ts'
import { hostPathWithin } from '@tesselwick/shared/host-path-within.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { inWorkspacePath, workspaceHostPath } from '@tesselwick/workspace/lib/records/format/workspace-paths.ts'
import type { DraftContext } from '../../src/shared/drafts.ts'
import { isAppAddress } from './draft-file.ts'

/** The folders to which a draft's lines can be relative: its own, if it has one, and the workspace. */
type LineServices = { dir?: string; root: string }

const SCHEME = /^[a-z][a-z\d+.-]*:/i

/** Converts an item of a draft to a line in its file. If possible, the line means the same on every computer. */
export function contextLineOf(entry: DraftContext, { dir, root }: LineServices): string {
  if (entry.kind === 'chat') return tesselwickAddress('chat', entry.chat)
  if (entry.kind === 'link') return entry.url
  const place = placeOf(entry.path, dir, root)
  return entry.kind === 'folder' && !/[/\\]$/.test(place) ? `${place}/` : place
}

/** Returns what a line refers to on this computer, or nothing. */
export function contextEntryOf(line: string, { dir, root }: LineServices): DraftContext | undefined {
  const text = line.trim()
  if (!text) return undefined
  if (isAppAddress(text)) {
    const link = tesselwickLinkOf(text)
    if (link?.kind !== 'chat') return { kind: 'link', url: text }
    const chat = ChatIdSchema.safeParse(link.name)
    return chat.success ? { kind: 'chat', chat: chat.data } : undefined
  }
  const kind = /[/\\]$/.test(text) ? 'folder' : 'file'
  const bare = text.length > 1 ? text.replace(/(?<=.)[/\\]+$/, '') : text
  if (bare.startsWith('workspace:/')) {
    const hostPath = workspaceHostPath(bare, root)
    return hostPath === null ? undefined : { kind, path: hostPath }
  }
  if (path.win32.isAbsolute(bare) || path.isAbsolute(bare)) return { kind, path: bare }
  if (SCHEME.test(text) && URL.canParse(text)) return { kind: 'link', url: text }
  return dir === undefined ? undefined : { kind, path: path.join(dir, bare) }
}

function placeOf(target: string, dir: string | undefined, root: string) {
  const below = dir === undefined ? undefined : hostPathWithin(dir, target)?.slice(1)
  if (!below) return inWorkspacePath(target, root) ?? target
  // Prefixed, because a file's name can look like an address.
  return SCHEME.test(below) ? `./${below}` : below
}

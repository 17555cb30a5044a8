import type { TabTarget } from '../../../src/shared/browser/chat-tabs.ts'
import type { CallContext } from '../../shell/contracts.ts'

/** What a word of the command names: an address, or a file or folder of the chat's shell, a folder with a slash at its end. */
export async function targetOf(word: string, { shellPath }: Pick<CallContext, 'shellPath'>): Promise<TabTarget | { error: string }> {
  if (/^https?:\/\//i.test(word)) return { kind: 'page', url: word }
  if (!shellPath) return { error: `"${word}" is a path, which only the shell resolves.` }
  const { kind, path } = await shellPath(word)
  switch (kind) {
    case 'none':
      return { error: `"${word}" does not exist.` }
    case 'other':
      return { error: `"${word}" is not a file or a folder.` }
    case 'folder':
      return { kind: 'path', path: path.endsWith('/') ? path : `${path}/` }
    case 'file':
      return { kind: 'path', path }
  }
}

export const describeTarget = (target: TabTarget): string => (target.kind === 'path' ? target.path : (target.url ?? 'a new tab'))

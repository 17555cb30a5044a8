import { causeOf, sentenceOf } from '@tesselwick/shared/system-errors.ts'
import { displayPath } from '../../../../shared/host-path.ts'
import { rpcClient } from '../../base/rpc/client.ts'
import { api } from '../../base/bridge-api.ts'
import { typedPathOf, type TypedPath } from './typed-path.ts'

/** After this long, a field shows that it is still looking. */
const SLOW_MS = 400

/** Returns the path that a text stands for on this computer. */
export const typedPathHere = (words: string): TypedPath | undefined => typedPathOf(words, api?.platform ?? '')

export type LocatedTypedPath = Awaited<ReturnType<typeof rpcClient.workspace.computer.locate.call>>

/** Returns what actually exists at a typed path. */
export async function locateTypedPath({ typed }: TypedPath, { onSlow }: { onSlow?: () => void } = {}): Promise<LocatedTypedPath> {
  const slow = setTimeout(() => onSlow?.(), SLOW_MS)
  try {
    return await rpcClient.workspace.computer.locate.call({ typed })
  } finally {
    clearTimeout(slow)
  }
}

/** The same for a path that will be opened. If it is a text, the person can write in it at once. */
export async function locateToOpen(...path: Parameters<typeof locateTypedPath>): Promise<LocatedTypedPath> {
  const located = await locateTypedPath(...path)
  if (located.kind === 'file') (await import('../live/write-once-open.ts')).writeOnceOpen(located.path)
  return located
}

/** What only a path needs to say. */
const FAILURES: Readonly<Partial<Record<string, string>>> = {
  ELOOP: 'It’s a link that leads back to itself.',
  ENAMETOOLONG: 'A name in it is too long for this disk.',
}

/** Returns the message for a path that doesn't lead anywhere. */
export function missedPathNotice(located: { kind: 'missing' | 'failed'; path: string; code?: string }, home = api?.homeDir): string {
  const path = `“${displayPath(located.path, home)}”`
  if (located.kind === 'missing') return `There’s nothing at ${path}.`
  const { code = '' } = located
  const isShare = code === 'UNKNOWN' && located.path.startsWith('\\\\')
  const cause = causeOf(located)
  const reason = isShare ? 'The network share it’s on isn’t answering.' : (FAILURES[code] ?? (cause && sentenceOf(cause)))
  return `Tesselwick couldn’t open ${path}.${reason ? ` ${reason}` : ''}`
}

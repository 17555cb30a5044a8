import type { OpenTarget } from '../../components/links/open-gestures.ts'

type HostPathOf = (path: string, chatId?: string) => Promise<string | null | undefined>

/**
 * What Copy puts on the clipboard for a target that is named `named`: for what a chat named, the place on this computer, which other
 * programs can open. Fails for a workspace path that is not here.
 */
export async function copiedValue(target: OpenTarget, named: string, hostPathOf: HostPathOf): Promise<string> {
  const isOfWorkspace = target.kind === 'path' && target.path.startsWith('workspace:/')
  if (target.kind !== 'path' || (target.chatId === undefined && !isOfWorkspace)) return named
  const asked = named.replace(/(?<=[^/])\/$/, '')
  try {
    const hostPath = await hostPathOf(asked, target.chatId)
    if (hostPath) return hostPath
  } catch (error) {
    if (isOfWorkspace) throw error
    return named
  }
  if (isOfWorkspace) throw new Error(`No file on this computer at ${asked}`)
  return named
}

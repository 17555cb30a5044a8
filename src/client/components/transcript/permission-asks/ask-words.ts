import type { PermissionAsk } from '@tesselwick/workspace/lib/agent-tools/asks/drawn-ask.ts'
import { FOLDER_GIVES } from '../../../lib/folder-gives.ts'
import { nameOf, relativeHostPath } from '../../../../shared/host-path.ts'

/** The asks in the order in which they come up: those that can be answered here before those for another computer, oldest first. */
export const asksInTurn = <Ask extends Pick<PermissionAsk, 'answerable'>>(asks: readonly Ask[]): Ask[] => [
  ...asks.filter(({ answerable }) => answerable),
  ...asks.filter(({ answerable }) => !answerable),
]

/** What a permission card asks, or says while the system stands in the way. `name` is the folder's or the app's. */
export function cardTitle({ isFile, kind, status }: Pick<PermissionAsk, 'isFile' | 'kind' | 'status'>, name: string): string {
  switch (status) {
    case 'macos-asking':
      return `Your Mac is asking about ${name}`
    case 'macos-private':
      return `Your Mac keeps ${name} private`
    case 'macos-refused':
      return `Your Mac prevented Tesselwick from ${kind === 'folder' ? 'accessing' : 'using'} ${name}`
    case 'windows-blocked':
      return `Windows is blocking Tesselwick from changing ${name}`
    case 'open':
      return `Can Tesselwick use this ${isFile ? 'file' : kind === 'folder' ? 'folder' : 'app'}?`
  }
}

const LIST = new Intl.ListFormat('en-US', { type: 'conjunction' })

/** Which of the chat's tasks want it; nothing to say where the chat itself does. */
export function askingTasks(titles: readonly string[]): string {
  const names = Array.from(new Set(titles), (title) => `“${title}”`)
  if (!names.length) return ''
  return names.length === 1 ? `The task ${names[0]} asks for it.` : `The tasks ${LIST.format(names)} ask for it.`
}

/** What the person can do where the system stands in the way of their yes. */
export function systemLine(status: PermissionAsk['status']): string {
  switch (status) {
    case 'open':
      return ''
    case 'macos-asking':
      return 'Answer there, and Tesselwick goes on.'
    case 'macos-private':
    case 'macos-refused':
      return 'Let Tesselwick in under Privacy & Security in System Settings, then check again.'
    case 'windows-blocked':
      return 'Its ransomware protection only lets programs it trusts change this folder.'
  }
}

/** What stands on a computer that cannot answer the ask. */
export function elsewhereLine({ answered, computer }: Pick<PermissionAsk, 'answered' | 'computer'>): string {
  if (!answered) return `You can answer this on ${computer}.`
  return answered.taken
    ? `You answered from ${answered.by}, and ${computer} needs you to finish it there.`
    : `You answered from ${answered.by}. ${computer} needs to be on for it to take effect.`
}

/** How far a yes reaches. */
export function reachLine({ isFile, kind }: Pick<PermissionAsk, 'isFile' | 'kind'>): string {
  if (isFile) return 'It can read and change it.'
  return { folder: `It can ${FOLDER_GIVES}.`, app: 'It can see and use what’s in it.', page: '' }[kind]
}

/**
 * A folder's name and where it lies: the way from the person's own folder, or else its path as the system writes it, so that
 * `/etc` never looks like a folder of theirs. Right in their own folder the name says it all.
 */
export function folderPlace(path: string, homeDir = ''): { name: string; trail?: string } {
  const name = nameOf(path)
  const wayFromHome = relativeHostPath(homeDir, path)
  if (!wayFromHome) return path === name ? { name } : { name, trail: path }
  const steps = wayFromHome.split(/[\\/]/)
  return steps.length > 1 ? { name, trail: steps.join(' › ') } : { name }
}

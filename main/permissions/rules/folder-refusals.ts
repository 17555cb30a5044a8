import { isAtOrIn, withoutDataVolume } from '@tesselwick/shared/host-path-within.ts'
import type { FolderOperation, Reach, RuleSet } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import path from 'node:path'
import { FOLDER_VARIABLES } from '../places/folder-variables.ts'
import { canonicalizeThroughMissing, statsAt } from '../places/host-paths.ts'
import { macosPrivatePlaces } from '../places/closed-to-agents.ts'
import { askableFolder, withAccentsOnDisk, writeBlock, type Shown } from './folder-to-ask-for.ts'
import { reachOf } from './reach.ts'

// What the agent is told if the rules refuse a path, and what the person is told about it.

type Refused = {
  hostPath: string
  op: FolderOperation
  rules: RuleSet
  /** Writes a host path in the way the agent does. */
  spell: (hostPath: string) => string
  /** The answer of `reachOf`, if the caller already has it. */
  reach?: Reach
  isDirectory?: boolean
  /** Ask only for folders that exist. */
  onDisk?: boolean
  /** Tell the agent what it can ask for. */
  asks?: boolean
}

/** Why the agent may not do something with a path, and what it can do about that; undefined if it may. */
export function ruleRefusal({ op, rules, spell, isDirectory = false, onDisk = false, asks = true, ...given }: Refused): string | undefined {
  const hostPath = withoutDataVolume(given.hostPath, process.platform)
  const reach = given.reach ?? reachOf(rules, hostPath, op)
  if (reach.level === 'allow') return undefined
  const shown: Shown = (shownPath) => JSON.stringify(spell(shownPath))
  if (reach.level === 'never') return closedNote(reach, shown(hostPath))
  if (isMacosPrivate(hostPath, rules.home)) return macosPrivateNote(shown(hostPath))
  const block = op === 'write' ? writeBlock(hostPath) : undefined
  if (block) return WRITE_BLOCKS[block].note(shown(hostPath))
  const there = withAccentsOnDisk(hostPath)
  const askable = askableFolder({
    hostPath: there,
    isDirectory: isDirectory || (there !== hostPath && statsAt(there)?.isDirectory() === true),
    onDisk,
    rules,
    shown,
    ...(reach.rule && { rule: reach.rule }),
  })
  const hint = op === 'write' && hasOpenFileBeside(hostPath, rules) ? IN_PLACE : ''
  if ('refusal' in askable) return `${askable.refusal}${hint}`
  return asks && rules.asker
    ? `${askFirstNote(shown(hostPath), shown(askable.folder), reach.rule?.denied)}${hint}`
    : `${shown(hostPath)} needs the person's yes first.`
}

const IN_PLACE =
  ' A file there that is open to you without its folder needs no question: write to the file itself, since `sed -i` and the like make a new one beside it.'

const hasOpenFileBeside = (hostPath: string, { rules }: RuleSet) =>
  rules.some(({ file, level, path: place }) => file && level === 'allow' && path.dirname(place) === path.dirname(hostPath))

type FolderAsk = { allowed: true } | { allowed: false; folder: string } | { refusal: string; why?: string; inSettings?: true }

/** What happens if the agent asks for a folder: it is already open, a card can ask for the returned folder, or the request is refused. */
export function folderAsk({ hostPath, rules, shown }: { hostPath: string; rules: RuleSet; shown: Shown }): FolderAsk {
  const reach = reachOf(rules, hostPath, 'write')
  const there = withAccentsOnDisk(hostPath)
  if (there !== hostPath && reach.level !== 'never') return folderAsk({ hostPath: there, rules, shown })
  const real = canonicalizeThroughMissing(hostPath)
  if (real !== null && real !== path.resolve(hostPath)) {
    const { level } = reachOf(rules, real, 'write')
    // A link gives no access to its target. Ask for the target, or refuse if that is closed.
    if (level === 'never' || (level === 'ask' && reach.level === 'allow')) return folderAsk({ hostPath: real, rules, shown })
  }
  if (reach.level === 'allow') return { allowed: true }
  if (reach.level === 'never') return { refusal: closedNote(reach, shown(hostPath)), ...closedWhy(reach, rules.home) }
  if (isMacosPrivate(hostPath, rules.home))
    return { refusal: macosPrivateNote(shown(hostPath)), why: 'Your Mac keeps this folder private. You can attach the file instead.' }
  // If reading isn't allowed yet either, it is still worth asking: the files on a read-only disk, for example.
  const block = reachOf(rules, hostPath, 'read').level === 'allow' ? writeBlock(hostPath) : undefined
  if (block) return { refusal: WRITE_BLOCKS[block].note(shown(hostPath)), why: WRITE_BLOCKS[block].why }
  const isNamed = statsAt(hostPath)?.isDirectory()
  const askable = askableFolder({
    hostPath,
    // What isn't there yet is a folder, unless it is named like a file.
    isDirectory: isNamed ?? !/\.[a-z]\w*$/i.test(hostPath),
    isNamed,
    onDisk: true,
    rules,
    shown,
    ...(reach.rule && { rule: reach.rule }),
  })
  return 'folder' in askable ? { allowed: false, folder: askable.folder } : askable
}

/** The note for the agent about a closed path. Mentions the settings only if a setting can change it. */
function closedNote({ rule, stream }: Reach, shown: string): string {
  if (stream)
    return `${shown} names a file or folder by one of its streams (the part after a ":"), a second name no rule opens. Use its own path.`
  if (rule?.silent)
    return `${shown} is on a disk or server that doesn't answer at the moment, so nothing on it can be used. Say what you skipped; the person can connect it again.`
  if (rule?.appData)
    return `${shown} is Tesselwick's own data, which no command reads or changes; don't look for another way in. Your work folder ($${FOLDER_VARIABLES.work}) and their Files folder ($${FOLDER_VARIABLES.files}) stay open to you, and a file the person sent is read where they keep it.`
  if (rule?.denied)
    return `${shown}: the person said not now to this folder in this chat. Don't look for another way in; say what you skipped without it. ${ASK_AGAIN}`
  if (rule?.keeps === 'repository')
    return `${shown} decides what git runs, so only the shell's own \`git\` changes it. Run git as a command of its own, not from a program; settings that name programs are the person's to make.`
  if (rule?.level === 'readOnly') return `${shown} is read-only. Copy what you need out of it and change the copy.`
  if (rule?.level === 'never' && rule.source === 'system')
    return `${shown} runs every time the person logs in or opens a terminal, so it is never changed for them, whatever their settings. Tell them what to add and they can add it themselves.`
  return `${shown} is closed in Settings › Permissions. Don't look for another way in; tell the person what you needed it for.`
}

/** The reason for the person, with the cases in the same order. */
function closedWhy({ rule, stream }: Reach, home?: string): { why?: string; inSettings?: true } {
  if (stream) return {}
  if (rule?.silent) return { why: 'The disk or server with this folder isn’t answering.' }
  if (rule?.appData) return { why: "That's where Tesselwick keeps its own data." }
  if (rule?.denied)
    return { why: 'You said not now to this folder in this chat. If you want it used after all, say so. Or attach it with “Add a folder”.' }
  if (rule?.keeps === 'repository') return { why: 'It decides what git runs.' }
  if (rule?.level === 'readOnly') return { why: 'This folder is read-only here.' }
  if (rule?.level === 'never' && rule.source === 'system')
    return { why: 'That file runs every time you log in, so Tesselwick never changes it.' }
  const name = rule && (home === undefined || path.resolve(rule.path) !== path.resolve(home)) ? path.basename(rule.path) : ''
  return { why: `You turned off ${name || 'this folder'} in Settings.`, inSettings: true }
}

export const ASK_AGAIN = 'Ask again only after their next message, and only if that message wants it.'

/** `asked` is what to pass to `ask_permission`: a folder, or the name of an app. */
export const askFirstNote = (shown: string, asked: string, wasDenied = false) =>
  wasDenied
    ? `${shown} needs the person's yes first, and they said not now to it before. Ask for ${asked} with ask_permission again only if their latest message wants it, and don't look for another way in.`
    : `${shown} needs the person's yes first. Ask for ${asked} with ask_permission, and don't look for another way in.`

export const macosPrivateNote = (shown: string) =>
  `${shown} is in a folder that macOS keeps private, and no setting here opens it. The person can attach the file instead.`

/** What the agent and the person are told if the account can't change something. */
const WRITE_BLOCKS = {
  own: {
    note: (shown: string) =>
      `${shown} is the person's own, but it's read-only. Copy it and change the copy, or tell them that it's read-only if they want this one changed.`,
    why: 'This is yours, but it’s read-only.',
  },
  others: {
    note: (shown: string) =>
      `${shown} belongs to the system or another account, so only an administrator can change it. Work in your work folder, or a folder the person names.`,
    why: 'Only an administrator can change this folder.',
  },
}

const isMacosPrivate = (hostPath: string, home: string) =>
  process.platform === 'darwin' && macosPrivatePlaces(home).some((place) => isAtOrIn(place, hostPath))

import { opendir } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { isAtOrIn, withoutDataVolume } from '@tesselwick/shared/host-path-within.ts'
import { joint } from '@tesselwick/shared/joint.ts'
import type { RuleAsker } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { macosPrivatePlaces } from '../places/closed-to-agents.ts'
import { thisMac, type Mac } from './this-mac.ts'

// macOS protects some folders and other apps itself, whatever the person's settings here allow. It asks the person with its own prompt, and
// whatever the app does there blocks until the answer.

/** The folder about which macOS asks before the app first reads in it; undefined for a path that macOS doesn't guard. */
export function macosGuardedRoot(given: string, { home, platform }: Pick<Mac, 'home' | 'platform'> = thisMac()): string | undefined {
  if (platform !== 'darwin') return undefined
  const hostPath = withoutDataVolume(path.posix.resolve(given), platform)
  const disk = /^\/Volumes\/[^/]+/i.exec(hostPath)?.[0]
  const folders = ['Desktop', 'Documents', 'Downloads', 'Library/Mobile Documents'].map((name) => path.posix.join(home, name))
  return disk ?? folders.find((folder) => isAtOrIn(folder, hostPath, platform))
}

/** What a card has to wait for if macOS refused a folder. */
export const macosRefusalStatus = (folder: string, { home, platform }: Pick<Mac, 'home' | 'platform'> = thisMac()) =>
  macosPrivatePlaces(home).some((place) => isAtOrIn(place, folder, platform)) ? 'macos-private' : 'macos-refused'

/** `system` means that macOS refused. `other` is any other failure: the folder is missing, or closed to this account. */
type Look = 'open' | 'system' | 'other'

/** The last answers of macOS about each guarded folder and each app, shared by all chats of this process. */
const lastAnswers = { folders: new Map<string, 'allowed' | 'denied'>(), apps: new Map<string, 'allowed' | 'denied'>() }

/** Remembers what macOS answered about an app, since it can't always be asked. */
export function noteMacAppAnswer(bundleId: string, answer: 'allowed' | 'denied'): void {
  lastAnswers.apps.set(bundleId, answer)
}

/** Lists a folder as this app, which can make macOS ask the person. Calls `onAsking` when the prompt is up, and waits for the answer. */
export async function lookAsTheApp(folder: string, onAsking: () => void, mac: Mac = thisMac(), open = opendir): Promise<Look> {
  const root = macosGuardedRoot(folder, mac)
  const look = lookInto(folder, mac.platform, open)
  const watched = root === undefined ? undefined : watchMacosPrompt(look, onAsking, mac)
  const found = await look
  if (root !== undefined && found !== 'other') lastAnswers.folders.set(root, found === 'open' ? 'allowed' : 'denied')
  await watched
  return found
}

async function lookInto(folder: string, platform: NodeJS.Platform, open: typeof opendir): Promise<Look> {
  try {
    const listed = await open(folder)
    await listed.read().finally(() => listed.close())
    return 'open'
  } catch (error) {
    return platform === 'darwin' && codeOf(error) === 'EPERM' ? 'system' : 'other'
  }
}

const FIRST_GLANCE_MS = 400
/** The longest pause between checks for a prompt. The look may be waiting for something else for a long time, such as a sleeping disk. */
const SLOWEST_GLANCES_MS = 5000
const GLANCE_TIMEOUT_MS = 5000

/** Every program can see which app has windows on the screen, but not what they say. This app shows macOS's permission prompts. */
const IS_PROMPT_SHOWN = `ObjC.import('CoreGraphics')
const windows = $.CGWindowListCopyWindowInfo($.kCGWindowListOptionOnScreenOnly, $.kCGNullWindowID)
ObjC.deepUnwrap(ObjC.castRefToObject(windows)).some((window) => window.kCGWindowOwnerName === 'UserNotificationCenter')`

/** Calls `onAsking` once if macOS shows its prompt while a look is waiting. Settles after the look, and never rejects. */
export async function watchMacosPrompt(look: Promise<unknown>, onAsking: () => void, { platform, run }: Mac = thisMac()): Promise<void> {
  const over = new AbortController()
  const ended = look.then(
    () => over.abort(),
    () => over.abort(),
  )
  const { signal } = over
  for (let wait = FIRST_GLANCE_MS; platform === 'darwin'; wait = Math.min(wait * 1.5, SLOWEST_GLANCES_MS)) {
    await pause(wait, undefined, { signal, ref: false }).catch(() => {})
    if (signal.aborted) break
    const { code, stdout } = await run('/usr/bin/osascript', ['-l', 'JavaScript', '-e', IS_PROMPT_SHOWN], {
      timeoutMs: GLANCE_TIMEOUT_MS,
      signal,
    })
    const isShown = stdout.trim() === 'true'
    if (!signal.aborted && isShown) onAsking()
    // If the screen can't be checked once, it never can.
    if (isShown || code !== 0) break
  }
  await ended
}

export type MacAppStatus = Awaited<ReturnType<NonNullable<Mac['appAccess']>>>

/** The apps for which macOS can say whether it lets this app control them: those that the agent works in. */
const MACOS_PERMISSION_APPS: ReadonlySet<string> = new Set([
  'com.apple.AddressBook',
  'com.apple.MobileSMS',
  'com.apple.Notes',
  'com.apple.iCal',
  'com.apple.mail',
  'com.apple.reminders',
])
/** How long a question that shows no prompt may take. */
const MACOS_STATUS_PATIENCE_MS = 2000

/**
 * Whether macOS lets this app use another one. With `request`, macOS asks the person if it never has, and this waits for the answer.
 * `onAsking` is called when the prompt is up.
 */
export async function macAppStatus(
  { bundleId }: { bundleId: string },
  { onAsking, request = false }: { request?: boolean; onAsking?: () => void } = {},
  mac: Mac = thisMac(),
): Promise<MacAppStatus> {
  if (!mac.appAccess || !MACOS_PERMISSION_APPS.has(bundleId)) return 'unknown'
  const asked = mac.appAccess({ bundleId }, { request }).catch(() => 'unknown' as const)
  const status = request ? await answered(asked, onAsking, mac) : await soon(asked, mac)
  if (status === 'allowed' || status === 'denied') noteMacAppAnswer(bundleId, status)
  return status === 'unknown' ? (lastAnswers.apps.get(bundleId) ?? 'unknown') : status
}

async function answered(asked: Promise<MacAppStatus>, onAsking: (() => void) | undefined, mac: Mac) {
  if (onAsking) await watchMacosPrompt(asked, onAsking, mac)
  return asked
}

async function soon(asked: Promise<MacAppStatus>, mac: Mac): Promise<MacAppStatus> {
  const first = Promise.withResolvers<MacAppStatus>()
  const patience = setTimeout(() => first.resolve('unknown'), MACOS_STATUS_PATIENCE_MS)
  void asked.then(first.resolve)
  void watchMacosPrompt(first.promise, () => first.resolve('not-asked'), mac)
  return first.promise.finally(() => clearTimeout(patience))
}

/** Follows a command's look at a folder until the returned function is called. Shows the chat's card if macOS asks in the meantime. */
export type FollowCommandLook = (asker: RuleAsker, root: string) => () => void
/** Each thread in which commands look at the disk provides its own. */
export const commandLooks = joint<FollowCommandLook>('commandLooks')

/**
 * Call this before a command looks into a folder that macOS guards, because the look blocks while macOS asks the person. The returned
 * function ends the watch.
 */
export function watchForMacosAsking(asker: RuleAsker, root: string): () => void {
  const follow = commandLooks()
  if (!follow || lastAnswers.folders.get(root) === 'allowed') return () => {}
  let stop: (() => void) | undefined
  // Nearly every look is finished by then.
  const timer = setTimeout(() => (stop = follow(asker, root)), FIRST_GLANCE_MS).unref()
  return () => {
    clearTimeout(timer)
    stop?.()
  }
}

import type { SystemCandidate } from './system-candidate.ts'
import type { AssociatedProgram } from './system-programs.ts'

export const APP_BUNDLE_ID = 'com.tesselwick.app'
const MAX_CANDIDATES = 16

/** Programs that open a file without showing it, and whose names mean nothing to most people. */
const UNNAMED_BUNDLE_IDS = new Set(['com.apple.archiveutility', 'com.apple.DiskImageMounter', 'com.apple.installer'])
/** The same for Windows. Some of these stand for its dialog that asks which program to use. */
const UNNAMED_PROGRAMS = /(?:^|\\)(?:openwith|rundll32|dllhost|pickerhost)\.exe$/i

/** Programs that accept nearly every file but are no good for reading one. */
const EXCLUDED_BUNDLE_IDS = new Set([
  'com.apple.dt.Instruments',
  'com.apple.dt.FileMerge',
  'com.apple.ColorSyncUtility',
  'com.apple.BluetoothFileExchange',
])
/** Programs that accept more kinds of files than they are good for, with the extensions to offer them for. */
const RESTRICTED_BUNDLE_IDS: Record<string, readonly string[] | undefined> = {
  'com.apple.Terminal': ['', '.command', '.sh', '.tool', '.zsh'],
  'com.apple.ScriptEditor2': ['.applescript', '.js', '.jxa', '.scpt'],
  'com.apple.Console': ['.crash', '.diag', '.ips', '.log'],
  'com.apple.FontBook': ['.otf', '.ttc', '.ttf'],
}

export const isThisApp = ({ bundleId }: Pick<AssociatedProgram, 'bundleId'>): boolean => bundleId === APP_BUNDLE_ID

/** Whether the system opens a file in a program that the menu doesn't name. */
export const isUnnamedHandler = ({ appPath = '', bundleId }: Pick<AssociatedProgram, 'appPath' | 'bundleId'>): boolean =>
  UNNAMED_BUNDLE_IDS.has(bundleId ?? '') || UNNAMED_PROGRAMS.test(appPath)

/**
 * The programs worth offering for an extension ("" for a folder). If this app is the default, the first of the others takes its place: the
 * person wants another way to see the file.
 */
export function curateCandidates(all: readonly SystemCandidate[], extension: string): SystemCandidate[] {
  const useful = promoteOverSelf(
    all.filter((app) => isUsefulCandidate(app, extension)),
    all,
  )
  const shown = useful.slice(0, MAX_CANDIDATES)
  const chosen = useful.find(({ isDefault }) => isDefault)
  return !chosen || shown.includes(chosen) ? shown : [...shown.slice(0, -1), chosen]
}

function isUsefulCandidate(app: SystemCandidate, extension: string): boolean {
  if (isThisApp(app) || isUnnamedHandler(app)) return false
  if (app.isDefault) return true
  return !EXCLUDED_BUNDLE_IDS.has(app.bundleId) && (RESTRICTED_BUNDLE_IDS[app.bundleId]?.includes(extension) ?? true)
}

const promoteOverSelf = (useful: SystemCandidate[], all: readonly SystemCandidate[]): SystemCandidate[] =>
  all.some((app) => app.isDefault && isThisApp(app)) ? useful.map((app, index) => ({ ...app, isDefault: index === 0 })) : useful

/*
 * Turns the JSON about the app and the computer into a flat list of fields. `flatten` names each
 * value by its path, and the tables here replace known paths and values with readable words.
 */
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { isRecord } from '@tesselwick/shared/is-record.ts'
import { FIELD_VALUE_MAX, flatten, type ReviewField } from './fields.ts'

/**
 * The keys are paths as `flatten` writes them. A path without a label is shown as it is.
 */
const ABOUT_LABELS: Readonly<Record<string, string>> = {
  'app.version': 'Tesselwick',
  'app.packaged': 'Installed',
  'chat.id': 'Chat',
  'chat.startedWith': 'Chat started with',
  'chat.trimmed.droppedLogs': 'Tasks left out',
  'chat.trimmed.droppedRecords': 'Lines left out',
  locale: 'Language',
  'os.arch': 'Processor',
  'os.platform': 'System',
  'os.release': 'System release',
  'os.version': 'System version',
  'versions.chrome': 'Browser',
  'versions.node': 'Node.js',
}
const SYSTEMS: Readonly<Record<string, string>> = { darwin: 'macOS', linux: 'Linux', win32: 'Windows' }
const YES_OR_NO: Readonly<Record<string, string>> = { true: 'Yes', false: 'No' }

/** The information about the app and the computer, with readable names. */
export function aboutFields(content: string): ReviewField[] {
  let about: unknown
  try {
    about = JSON.parse(content)
  } catch {
    // Content that isn't JSON is still shown, as a single field, because it will be sent too.
    return [{ name: 'about.json', value: startOfText(content, FIELD_VALUE_MAX), redacted: false }]
  }
  const os = isRecord(about) && isRecord(about.os) ? about.os : {}
  return flatten(about).map(({ name, redacted, value }) => ({
    name: ABOUT_LABELS[name] ?? name,
    value: name === 'os.platform' ? systemName(value, os.version) : (YES_OR_NO[value] ?? value),
    redacted,
  }))
}

/**
 * `darwin` with version `14.5` becomes “macOS 14.5”. A missing version leaves no trailing space.
 */
const systemName = (platform: string, version: unknown) =>
  [SYSTEMS[platform] ?? platform, typeof version === 'string' ? version : ''].filter(Boolean).join(' ')

import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { fewNamed, fewQuoted } from './few-named.ts'

/** What may end: the whole app, or one window, chat or page by its id. A page has the id of its tab, and any other tab counts as one too. */
export type EndingScope = { kind: 'app' } | { kind: 'window' | 'chat'; id: string } | { kind: 'page'; id: string }

/** In the order in which the person is told of them: first what is gone for good. */
const KINDS = ['words', 'dictation', 'entries', 'copying', 'download', 'install', 'agent', 'program', 'sending', 'unknown'] as const

/** One thing that would be cut off if something ended now. */
export type AtStake = {
  /** "unknown" stands for a room that couldn't say. */
  kind: (typeof KINDS)[number]
  /** By which the person knows it, such as the title of the chat or page, or the name of the file. */
  name: string
  /**
   * What becomes of it. The person is asked about what is `lost`, and about what `continues` only when they say so. What is `kept` is never
   * asked about, but the app doesn't end by itself meanwhile.
   */
  fate: 'lost' | 'continues' | 'kept'
}

const MAX_NAME_LENGTH = 80

/**
 * Tells the person what ends, in paragraphs. Undefined if there is nothing to ask about. `doing` is the word for what they are about to do,
 * such as "Quitting".
 */
export function tellAtStake(atStake: readonly AtStake[], doing: string): string | undefined {
  const asked = Map.groupBy(
    atStake.filter(({ fate }) => fate !== 'kept'),
    ({ kind }) => kind,
  )
  const paragraphs: string[] = []
  for (const kind of KINDS) {
    // Pages choose their own titles, of any length.
    const names = new Set(asked.get(kind)?.map(({ name }) => startOfText(name.replace(/\s+/g, ' ').trim(), MAX_NAME_LENGTH)))
    if (names.size) paragraphs.push(PARAGRAPHS[kind](Array.from(names), `${doing}${paragraphs.length ? ' also' : ''}`))
  }
  return paragraphs.length ? paragraphs.join('\n\n') : undefined
}

const AND = new Intl.ListFormat('en')
const lines = (lead: string, names: readonly string[]) => [lead, ...fewNamed(names, 'and ')].join('\n')

/** What continues later must not sound like a loss. */
const PARAGRAPHS: Record<AtStake['kind'], (names: readonly string[], doing: string) => string> = {
  words: (names) => `Your latest changes to ${AND.format(names)} couldn’t be saved to the disk. They’ll be lost.`,
  dictation: () => 'Your dictation will be lost.',
  entries: (names) => lines(`What you entered in ${names.length === 1 ? 'this page' : 'these pages'} may not be saved:`, names),
  copying: (names) =>
    names.length === 1
      ? `${fewQuoted(names)} is still being copied. It stops here, and you can copy the rest next time.`
      : `${fewQuoted(names)} are still being copied. They stop here, and you can copy the rest next time.`,
  download: (names) =>
    names.length === 1
      ? `${fewQuoted(names)} is still downloading. It stops here, and you can download it again from the list.`
      : `${fewQuoted(names)} are still downloading. They stop here, and you can download them again from the list.`,
  install: (names) => `${fewQuoted(names)} ${names.length === 1 ? 'is' : 'are'} still being installed. That starts again when it’s needed.`,
  agent: (names) =>
    names.length === 1
      ? `${fewQuoted(names)} is still working. It stops here, and you can let it go on next time.`
      : `${fewQuoted(names)} are still working. They stop here, and you can let them go on next time.`,
  program: (names, doing) =>
    lines(`${doing} stops ${names.length === 1 ? 'this command, which is' : 'these commands, which are'} still running:`, names),
  sending: (names) => `${fewQuoted(names)} ${names.length === 1 ? 'is' : 'are'} still being sent.`,
  unknown: () => 'Something may still be under way.',
}

/** Names what is under way within a sentence. */
export const nameAtStake = (atStake: readonly AtStake[]): string =>
  AND.format(fewNamed(Array.from(new Set(atStake.map(({ kind, name }) => NAMED[kind](startOfText(name, MAX_NAME_LENGTH)))))))

const NAMED: Record<AtStake['kind'], (name: string) => string> = {
  words: (name) => name,
  dictation: () => 'your dictation',
  entries: (name) => `what you entered in “${name}”`,
  copying: (name) => `the copying of “${name}”`,
  download: (name) => `the download of “${name}”`,
  install: (name) => `the installation of “${name}”`,
  agent: (name) => `the chat “${name}”`,
  program: (name) => `the command “${name}”`,
  sending: (name) => `the sending of “${name}”`,
  unknown: () => 'something else',
}

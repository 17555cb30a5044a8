import { splitHeaders, type Headers } from '../front-matter.ts'

/** A message drafted for the person to send elsewhere: its headers as written, and the text under them. */
export type Message = Headers & { body: string }

/** The message of a fence's source, also while it is still being written, or of a message document. */
export function parseMessage(text: string): Message {
  const { body, fields } = splitHeaders(text)
  return { ...fields, body: body.replace(/^(?:[ \t]*\r?\n)+/, '').trimEnd() }
}

/**
 * Whether a Markdown file is a message rather than a text about something: it says at its top whom it
 * is for, and words follow the headers after an empty line or the end of the front matter.
 */
export function isMessageDocument(text: string): boolean {
  if (!/^\uFEFF?(?:---|[a-z]+[ \t]*:)/i.test(text)) return false
  const { body, fields } = splitHeaders(text)
  return !!fields.to && body.trim() !== '' && (/^\uFEFF?---/.test(text) || /^[ \t]*\r?\n/.test(body))
}

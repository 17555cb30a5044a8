import { splitHeaders, type Headers } from '../front-matter.ts'

/** A message that an agent drafted for the person to send: the headers as written, and the text below them. */
export type Message = Headers & { body: string }

/** Reads the message from a fence, even while it is still being written, or from a message document. */
export function parseMessage(text: string): Message {
  const { body, fields } = splitHeaders(text)
  return { ...fields, body: body.replace(/^(?:[ \t]*\r?\n)+/, '').trimEnd() }
}

/**
 * Whether a Markdown file is a message: its headers name a recipient, and text follows them after an empty line or the end of the front
 * matter.
 */
export function isMessageDocument(text: string): boolean {
  if (!/^\uFEFF?(?:---|[a-z]+[ \t]*:)/i.test(text)) return false
  const { body, fields } = splitHeaders(text)
  return !!fields.to && body.trim() !== '' && (/^\uFEFF?---/.test(text) || /^[ \t]*\r?\n/.test(body))
}

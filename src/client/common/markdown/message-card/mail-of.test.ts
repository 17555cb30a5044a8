/*
 * Takes a drafted message through parseMessage, mailOf and mailtoHref, and checks the link that
 * comes out.
 */
import { parseMessage } from '@tesselwick/shared/reply-fences/message.ts'
import { expect, test } from 'vitest'
import { mailtoHref } from '../../links/mail-link.tsx'
import { mailOf } from './mail-of.ts'

test('a drafted message is passed to the mail program with all recipients', () => {
  const message = parseMessage('To: Ann <ann@x.test>, b@x.test\nCc: Carl <c@x.test>\nBcc: d@x.test\nSubject: Hi there\n\nHello')
  const { email, ...parts } = mailOf(message, message.body)!
  expect(mailtoHref(email, parts)).toBe('mailto:ann@x.test,b@x.test?subject=Hi%20there&body=Hello&cc=c%40x.test&bcc=d%40x.test')
  expect(mailOf(parseMessage('To: the board\n\nHello'), 'Hello')).toBeUndefined()
})

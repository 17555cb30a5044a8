/*
 * Offers one tool that hands a message to Messages through a script, choosing iMessage or text by
 * one flag and turning the script's own error into advice for the person.
 */
import { z } from 'zod'
import { MESSAGES_SCRIPTS } from '../scripts/messages-scripts.ts'
import { defineTool } from './define-tool.ts'
import { Text } from './run-helper.ts'
import { runScript } from './run-script.ts'

const NO_TEXTS =
  "Messages can't send texts from this Mac: the person's iPhone has to forward them to it, under Settings › Messages › Text Message Forwarding."
const NO_IMESSAGES = "Messages has no iMessage account on this Mac. The person signs in to iMessage in Messages' settings."

export const MESSAGE_TOOLS = [
  defineTool({
    name: 'send_message',
    description:
      'Send a message to one person, as an iMessage, or as a text with sms, which needs their iPhone to forward texts to this Mac. Send only what the person asked you to send, worded as they saw it.',
    input: { sms: z.boolean().optional(), text: z.string().trim().min(1), to: Text.describe('A phone number or an email.') },
    output: { sms: z.boolean(), to: z.string() },
    readOnly: false,
    async run({ sms = false, text, to }, context) {
      // The script raises 9021 for both services, so the wording is picked by the service asked
      // for before the script runs.
      await runScript(context, MESSAGES_SCRIPTS.send, [to, sms ? 'sms' : 'imessage', text], { 9021: sms ? NO_TEXTS : NO_IMESSAGES })
      // Says "is sending" because a finished script is all this knows; nothing here waits for
      // delivery.
      return { structured: { sms, to }, text: `Messages is sending it to ${to} ${sms ? 'as a text' : 'by iMessage'}.` }
    },
  }),
]

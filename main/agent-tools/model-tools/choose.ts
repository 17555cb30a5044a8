import { fail, ok } from '@tesselwick/shared/result.ts'
import { ChooseInputSchema, ChooseOutputSchema } from '@tesselwick/workspace/lib/agent-tools/tools/choose.ts'
import { TOOL_NAMES } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import { chatAsks } from '../asks/chat-asks.ts'
import { defineCapability } from '../capabilities/capability.ts'
import { modelTool } from './model-tool.ts'
import { ROLE_REFUSAL } from './role-refusal.ts'

const DESCRIPTION = `Puts questions with choices to the user, when only they can decide and the work depends on it. They see a card, and your turn ends on it; you are woken with a note when they have answered.

- Ask everything you need in one call. Do not ask what you can find out, or what you can decide well yourself.
- Two to five short choices for each question, the one you would take first. The user can always answer in their own words, or skip.`

export const Choose = modelTool(
  defineCapability({
    name: 'questions.ask',
    summary: 'Puts questions with choices to the user.',
    input: ChooseInputSchema,
    where: { roles: ['chat'], roleRefusal: ROLE_REFUSAL },
    surfaces: {
      tool: {
        name: TOOL_NAMES.choose,
        description: DESCRIPTION,
        readOnly: false,
        output: ChooseOutputSchema,
        timeoutMs: () => 30_000,
        async execute({ chatId, input: { questions }, messageId, partId, sessionId }) {
          const asked = new Set(questions.map(({ question }) => question.trim()))
          // What the person fills in is kept by question, and they couldn't tell which one they answer.
          if (asked.size < questions.length) return fail(new Error('Two of these questions read the same. Word each of them differently.'))
          // Held back while the turn runs, because another call of the turn may ask more.
          await chatAsks().recordQuestion({ asker: { chatId, messageId, partId, sessionId }, card: questions, held: true })
          const { movedPast } = await chatAsks().askRecords(chatId)
          return ok({ asked: true, ...(movedPast?.typed !== undefined && movedPast.typed > messageId && { unread: true }) })
        },
        // The answer is written onto the call later. The model reads it in the note that wakes it.
        toModelOutput: ({ output: { unread } }) => ({
          type: 'text',
          value: `A card with your questions is in the conversation. Your turn ended on it: you will be woken with a note when the user has answered. Do not repeat the questions.${unread ? ' The user sent the next message before the card was up and had not read it: nothing in that message answers your questions.' : ''}`,
        }),
      },
    },
  }),
)

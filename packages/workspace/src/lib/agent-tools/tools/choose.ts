import { z } from 'zod'
import { QuestionAnswerSchema } from '../../session-message/data-parts/shared.ts'

export const ChooseQuestionSchema = z.object({
  question: z.string().describe('The question, as the user reads it.'),
  header: z.string().describe('A heading of one to three words that names what the question is about.'),
  choices: z.array(z.object({ label: z.string().describe('The choice in a few words.') })),
  multiSelect: z.boolean().optional().describe('Whether the user may pick more than one choice.'),
})
export type ChooseQuestion = z.infer<typeof ChooseQuestionSchema>

/** Whether a reply to a question is one of its choices, and not in the person's own words. */
export const isChoice = (reply: string, choices: ChooseQuestion['choices']): boolean =>
  choices.some(({ label }) => label.trim() === reply.trim())

export const ChooseInputSchema = z.object({
  questions: z.array(ChooseQuestionSchema).min(1).describe('The questions, in the order in which to ask them.'),
})

/** The input of a call stored by earlier builds. */
const OneQuestionInputSchema = z.object({ question: z.string(), choices: z.array(z.string()) })

/** The questions of a stored call, whichever build made it. Empty until its input is complete. */
export function chooseQuestions(input: unknown): ChooseQuestion[] {
  const current = ChooseInputSchema.safeParse(input).data
  if (current) return current.questions
  const earlier = OneQuestionInputSchema.safeParse(input).data
  return earlier ? [{ question: earlier.question, header: '', choices: earlier.choices.map((label) => ({ label })) }] : []
}

/** Written to the stored call a second time when the person answers. */
export const ChooseOutputSchema = z.object({
  /** A card shows the questions. */
  asked: z.literal(true),
  answer: QuestionAnswerSchema.optional(),
  /** The person had already sent the message that comes next, without knowing the questions. */
  unread: z.literal(true).optional(),
  /** The person answered in a message instead. */
  inReply: z.literal(true).optional(),
})
export type ChooseOutput = z.infer<typeof ChooseOutputSchema>

/** What the person writes in addition to their answers: trimmed and never empty. */
export const NoteSchema = z.string().trim().min(1)

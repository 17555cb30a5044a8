import { z } from 'zod'
import { QuestionAnswerSchema } from '../../session-message/data-parts/shared.ts'

export const ChooseQuestionSchema = z.object({
  question: z.string().describe('The question, as the user reads it.'),
  header: z.string().describe('A heading of one to three words that names what the question is about.'),
  choices: z.array(z.object({ label: z.string().describe('The choice in a few words.') })),
  multiSelect: z.boolean().optional().describe('Whether the user may pick more than one choice.'),
})
export type ChooseQuestion = z.infer<typeof ChooseQuestionSchema>

export const ChooseInputSchema = z.object({
  questions: z.array(ChooseQuestionSchema).min(1).describe('The questions, in the order in which to ask them.'),
})

/** How earlier builds stored a call. */
const OneQuestionInputSchema = z.object({ question: z.string(), choices: z.array(z.string()) })

/** A stored call's questions, whichever build asked them; none while its input has not arrived whole. */
export function chooseQuestions(input: unknown): ChooseQuestion[] {
  const current = ChooseInputSchema.safeParse(input).data
  if (current) return current.questions
  const earlier = OneQuestionInputSchema.safeParse(input).data
  return earlier ? [{ question: earlier.question, header: '', choices: earlier.choices.map((label) => ({ label })) }] : []
}

/** Written again onto the stored call once the person answered. */
export const ChooseOutputSchema = z.object({
  /** The card is up. */
  asked: z.literal(true),
  answer: QuestionAnswerSchema.optional(),
  /** The person answered in a message instead. */
  inReply: z.literal(true).optional(),
})
export type ChooseOutput = z.infer<typeof ChooseOutputSchema>

/** The person's words beside their answers: trimmed, and never empty. */
export const NoteSchema = z.string().trim().min(1)

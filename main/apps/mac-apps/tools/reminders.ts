/*
 * Passes requests about reminders to the helper program as a command word with flags, and returns
 * its answer once that fits a schema. Input names double as flag names, so a new input reaches the
 * helper under its own name unless it is renamed first.
 */
import { z } from 'zod'
import { defineTool } from './define-tool.ts'
import { Account, CalendarSchema, DATE_WORDS, helperFlags, Limit, runHelper, Text } from './run-helper.ts'

const ReminderSchema = z.object({
  completed: z.boolean(),
  due: z.string().nullable(),
  list: z.string(),
  notes: z.string().nullable(),
  title: z.string(),
})
/**
 * `added` holds the title of the new reminder, not a flag or a count.
 */
const AddedSchema = z.object({ added: z.string(), list: z.string() })

export const REMINDER_TOOLS = [
  defineTool({
    name: 'list_lists',
    description: 'Every reminder list, with its account and whether it takes new reminders.',
    input: {},
    output: { lists: z.array(CalendarSchema) },
    readOnly: true,
    run: async (_, context) => ({ structured: { lists: await runHelper(context, ['lists'], z.array(CalendarSchema)) } }),
  }),
  defineTool({
    name: 'list_reminders',
    description: `Reminders not yet done, or every one with all. A date is ${DATE_WORDS}.`,
    input: {
      account: Account,
      all: z.boolean().optional().describe('Completed ones too.'),
      due_after: Text.optional(),
      due_before: Text.optional(),
      limit: Limit,
      list: Text.optional().describe("Only this list's reminders."),
      search: Text.optional().describe('Only reminders whose title or notes holds every word.'),
    },
    output: { reminders: z.array(ReminderSchema) },
    readOnly: true,
    // The two dates are taken out because their inputs are spelled with underscores and their
    // flags with hyphens.
    async run({ due_after: after, due_before: before, ...values }, context) {
      // Inputs left out, and `all` when false, yield no flag: a limit of 3 alone gives "--limit
      // 3".
      const flags = helperFlags({ ...values, 'due-after': after, 'due-before': before })
      return { structured: { reminders: await runHelper(context, ['reminders', ...flags], z.array(ReminderSchema)) } }
    },
  }),
  defineTool({
    name: 'add_reminder',
    description: `Add a reminder, to the default list unless list names another. A date is ${DATE_WORDS}.`,
    input: { account: Account, due: Text.optional(), list: Text.optional(), notes: Text.optional(), title: Text },
    output: { reminder: z.object({ list: z.string(), title: z.string() }) },
    readOnly: false,
    async run(values, context) {
      const { added, list } = await runHelper(context, ['add-reminder', ...helperFlags(values)], AddedSchema)
      // List and title come from the helper's answer, which may differ from the input, while the
      // due date is repeated as the caller worded it.
      return {
        structured: { reminder: { list, title: added } },
        text: `Added "${added}" to ${list}${values.due === undefined ? '' : `, due ${values.due}`}.`,
      }
    },
  }),
]

/*
 * Defines the one tool for Contacts, which asks the Mac helper for people and companies and
 * returns them in the shape of the schema.
 */
import { z } from 'zod'
import { defineTool } from './define-tool.ts'
import { helperFlags, Limit, runHelper, Text } from './run-helper.ts'

const LabeledSchema = z.object({ label: z.string(), value: z.string() })
/**
 * The lists may be empty but not null, while a single detail that a contact lacks must come as
 * null.
 */
const ContactSchema = z.object({
  birthday: z.string().nullable(),
  emails: z.array(LabeledSchema),
  jobTitle: z.string().nullable(),
  name: z.string(),
  nickname: z.string().nullable(),
  organization: z.string().nullable(),
  phones: z.array(LabeledSchema),
})

export const CONTACT_TOOLS = [
  defineTool({
    name: 'list_contacts',
    description: 'People and companies by name, with their emails, phones and birthday.',
    input: {
      limit: Limit,
      search: Text.optional().describe('Only contacts whose name, nickname, company, emails or phones hold every word.'),
    },
    output: { contacts: z.array(ContactSchema) },
    readOnly: true,
    // limit and search reach the helper as flags of the same names.
    run: async (values, context) => ({
      structured: { contacts: await runHelper(context, ['contacts', ...helperFlags(values)], z.array(ContactSchema)) },
    }),
  }),
]

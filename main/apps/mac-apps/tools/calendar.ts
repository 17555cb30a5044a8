/*
 * Defines the tools that list calendars, list events and add an event. Each one runs the Mac
 * helper with a command and flags made from the tool's checked input, and gives a schema for the
 * helper's JSON answer.
 */
import { z } from 'zod'
import { defineTool } from './define-tool.ts'
import { Account, CalendarSchema, DATE_WORDS, helperFlags, Limit, runHelper, Text } from './run-helper.ts'

/**
 * A nullable field must still be present: the helper has to send null for an event without a
 * location, not leave the key out.
 */
const EventSchema = z.object({
  allDay: z.boolean(),
  calendar: z.string(),
  end: z.string().nullable(),
  location: z.string().nullable(),
  start: z.string().nullable(),
  title: z.string(),
})
/**
 * Here added holds the new event's title, as text and not as a yes or no.
 */
const AddedSchema = z.object({ added: z.string(), calendar: z.string(), start: z.string().nullable() })

export const CALENDAR_TOOLS = [
  defineTool({
    name: 'list_calendars',
    description: 'Every calendar, with its account and whether it takes new events.',
    input: {},
    output: { calendars: z.array(CalendarSchema) },
    readOnly: true,
    run: async (_, context) => ({ structured: { calendars: await runHelper(context, ['calendars'], z.array(CalendarSchema)) } }),
  }),
  defineTool({
    name: 'list_events',
    description: `Events between two days, earliest first: today's when no days are given, and one day's with only from. A date is ${DATE_WORDS}.`,
    input: {
      account: Account,
      calendar: Text.optional().describe("Only this calendar's events."),
      from: Text.optional(),
      limit: Limit,
      search: Text.optional().describe('Only events whose title, location or notes holds every word.'),
      to: Text.optional().describe('The last day, included.'),
    },
    output: { events: z.array(EventSchema) },
    readOnly: true,
    // The names of the input fields become flags: calendar "Work" and limit 3 give --calendar Work
    // --limit 3. Renaming a field therefore changes what the helper is asked.
    run: async (values, context) => ({
      structured: { events: await runHelper(context, ['events', ...helperFlags(values)], z.array(EventSchema)) },
    }),
  }),
  defineTool({
    name: 'add_event',
    description: `Add an event. It lasts an hour unless end says otherwise, and goes in the default calendar unless calendar names another. A date is ${DATE_WORDS}.`,
    input: {
      account: Account,
      calendar: Text.optional(),
      end: Text.optional(),
      location: Text.optional(),
      notes: Text.optional(),
      start: Text,
      title: Text,
    },
    output: { event: z.object({ calendar: z.string(), start: z.string().nullable(), title: z.string() }) },
    readOnly: false,
    async run(values, context) {
      // The helper names the calendar it used, which matters when the agent named none. If it
      // gives no start, the text repeats the agent's own words for the date.
      const { added, calendar, start } = await runHelper(context, ['add-event', ...helperFlags(values)], AddedSchema)
      return {
        structured: { event: { calendar, start, title: added } },
        text: `Added "${added}" to ${calendar} at ${start ?? values.start}.`,
      }
    },
  }),
]

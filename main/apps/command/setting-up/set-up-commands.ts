import { z } from 'zod'
import { defineCapability } from '../../../agent-tools/capabilities/capability.ts'
import { requireTurn } from '../../../shell/processes/left/turn-of-call.ts'
import { describeConnection, readConnection } from '../../connections/standing.ts'
import { listApps } from '../../records/read-apps.ts'
import { formatAppTestReport } from '../../checks/report.ts'
import { runAppTest } from '../../checks/run-app-test.ts'
import { requireApp, SlugSchema } from '../calling/require-app.ts'
import { APP_COMMAND, APPS_ARE_THE_CHATS } from '../words.ts'
import { runCatalog } from './catalog.ts'
import { setUpNewApp } from './new-app.ts'
import { runAccount, runGuide, runIcon, runSetup } from './write-app.ts'

const said = { output: z.string(), text: (text: string) => text }

export const appList = defineCapability({
  name: 'app.list',
  summary: 'The apps that are set up here, and how each stands.',
  input: z.object({}),
  output: z.object({
    apps: z.array(z.object({ app: z.string(), name: z.string(), type: z.string(), account: z.string().optional(), standing: z.string() })),
    invalid: z.array(z.object({ slug: z.string(), message: z.string() })),
  }),
  async run(_input, { role }) {
    const { apps, invalid } = await listApps()
    return {
      apps: apps.map(({ manifest, manifestHash, name, slug }) => ({
        app: slug,
        name,
        type: manifest.type,
        ...(manifest.account && { account: manifest.account }),
        standing: describeConnection(readConnection(slug), manifestHash, { role, web: manifest.type === 'web' }),
      })),
      invalid,
    }
  },
  text: ({ apps, invalid }) =>
    [
      ...apps.map(
        ({ account, app, name, standing, type }) =>
          `${app} (${name}${account ? `, account named "${account}" by the user` : ''}, ${type}): ${standing}`,
      ),
      ...invalid.map(({ message, slug }) => `${slug}: cannot be read. ${message}`),
    ].join('\n') || `No apps are set up here. \`${APP_COMMAND} catalog\` lists the services that the directory knows.`,
  surfaces: { cli: { words: ['app', 'list'] }, script: {} },
})

export const appCatalog = defineCapability({
  name: 'app.catalog',
  summary: 'The directory of services: what each is, how it is reached, and the line that sets it up.',
  input: z.object({ words: z.string().optional() }),
  ...said,
  run: ({ words = '' }, { role, signal }) => runCatalog(words, role, signal),
  surfaces: { cli: { words: ['app', 'catalog'], positional: ['words'], rest: true } },
})

export const appNew = defineCapability({
  name: 'app.new',
  summary: 'Sets an app up for a service. One that the directory knows takes its slug alone.',
  input: z.object({
    app: z.string().describe('The slug that it gets: lowercase letters, digits and hyphens.'),
    name: z.string().optional().describe('What the user calls it.'),
    service: z.string().optional().describe("The directory's service that it is for, where its slug does not say so."),
    mcp: z.string().optional().describe("The address of the service's MCP server."),
    api: z.string().optional().describe("The base address of the service's API; with --test."),
    test: z.string().optional().describe('The path of one cheap GET that proves the key.'),
    web: z.string().optional().describe('The site, where the user signs in and a task works in the pages.'),
    npm: z.string().optional().describe('An MCP server that runs on this computer, from npm.'),
    pypi: z.string().optional().describe('The same from PyPI.'),
    args: z.array(z.string()).optional().describe('What that server is started with.'),
    auth: z.string().optional().describe('oauth, bearer, basic, basic:<user>, header:<Name>, query:<param>, env:<VAR> or none.'),
    force: z.boolean().optional().describe('Sets up anew what is set up already.'),
  }),
  ...said,
  run: (input, { role }) => setUpNewApp(input, role),
  surfaces: { cli: { words: ['app', 'new'], positional: ['app'], flagNames: { args: 'arg' } } },
})

export const appSetup = defineCapability({
  name: 'app.setup',
  summary: "Prints an app's setup, or writes the YAML on stdin as its whole setup.",
  input: z.object({ app: SlugSchema, setup: z.string().optional() }),
  ...said,
  run: ({ app, setup }, { role }) => runSetup(app, setup, role),
  surfaces: { cli: { words: ['app', 'setup'], positional: ['app'], stdin: 'setup' } },
})

export const appGuide = defineCapability({
  name: 'app.guide',
  summary: "Prints an app's guide, or writes the one on stdin: how the service is used, for every later chat.",
  input: z.object({ app: SlugSchema, guide: z.string().optional() }),
  ...said,
  run: ({ app, guide }, { role }) => runGuide(app, guide, role),
  surfaces: { cli: { words: ['app', 'guide'], positional: ['app'], stdin: 'guide' } },
})

export const appIcon = defineCapability({
  name: 'app.icon',
  summary: 'Gives an app an icon of its own, a square SVG or PNG.',
  input: z.object({ app: SlugSchema, file: z.string().optional() }),
  ...said,
  run: ({ app, file }, context) => runIcon(app, file, context),
  surfaces: { cli: { words: ['app', 'icon'], positional: ['app', 'file'] } },
})

export const appAccount = defineCapability({
  name: 'app.account',
  summary: 'Says, or names, which account an app is signed in as.',
  input: z.object({ app: SlugSchema, account: z.string().optional(), clear: z.boolean().optional() }),
  ...said,
  run: (input, { role }) => runAccount(input, role),
  surfaces: { cli: { words: ['app', 'account'], positional: ['app', 'account'] } },
})

export const appTest = defineCapability({
  name: 'app.test',
  summary: 'Tries an app in every way. Passing connects it.',
  input: z.object({ app: SlugSchema }),
  where: { roles: ['chat'], roleRefusal: APPS_ARE_THE_CHATS },
  output: z.object({ passed: z.boolean(), report: z.string() }),
  async run({ app }, { signal }) {
    await requireApp(app)
    // Chats are told in the words of the app's server why it failed, and that can be a program of the agent's.
    requireTurn('setup')
    const report = await runAppTest(app, signal)
    return { passed: report.passed, report: formatAppTestReport(report) }
  },
  render: ({ passed, report }) => ({ exitCode: passed ? 0 : 1, stdout: `${report}\n` }),
  surfaces: { cli: { words: ['app', 'test'], positional: ['app'] } },
})

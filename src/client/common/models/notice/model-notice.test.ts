/*
 * Checks what a person is told when a chat's model can't be used or has a successor. The first
 * test sends each scenario through `readModelStatus` and `noticeFor`, and compares the text and
 * button labels with a table. The others test single rules: when a model counts as gone, which
 * replacement is picked, and how a name is made from an id.
 */
import { listedModel } from '@tesselwick/ai-gateway/lib/model.fixture.ts'
import { expect, test } from 'vitest'
import { modelDisplayName } from './model-display-name.ts'
import { noticeFor } from './model-notice.ts'
import { readModelStatus } from './model-status.ts'
import { modelStatusScenarios } from './model-status-scenarios.ts'
import { replacementFor } from './replacement.ts'

/**
 * The labels stand in the order of the screen, the secondary action before the main one. An empty
 * list means that there is no notice.
 */
type Told = [text?: string, ...labels: string[]]
/**
 * The key type makes a scenario without an entry here a type error. Some texts say “GPT 6” though
 * the fixture is named “GPT-6”, because a missing model isn't in the catalog and its listed name
 * can't be used.
 */
const EXPECTED: Record<keyof typeof modelStatusScenarios, Told> = {
  'asking the providers': [],
  ready: [],
  'another connection of its kind has it': ['This chat used Anthropic. Continue with Home?', 'Turn on Anthropic', 'Continue'],
  'another connection of its kind has it, in a new chat': [
    'Anthropic is turned off, so Claude Opus 5 isn’t available',
    'Switch to Home',
    'Turn on Anthropic',
  ],
  'another connection may continue': [],
  'started on another computer': [
    'This chat used a connection that this computer doesn’t have. Continue with Home?',
    'Choose a model',
    'Continue',
  ],
  'a newer release': ['A newer version of your model is available. Switch to Claude Opus 5?', 'Switch'],
  'turned off': ['Anthropic is turned off, so Claude Opus 5 isn’t available', 'Switch to OpenRouter', 'Turn on Anthropic'],
  dropped: ['Anthropic doesn’t offer Claude Opus 4.5 anymore', 'Switch to Claude Opus 5'],
  'signed out of its account': ['You’re signed out of ChatGPT', 'Switch to OpenAI', 'Sign in'],
  'account not connected': ['ChatGPT isn’t connected anymore, so GPT 6 isn’t available', 'Choose a model', 'Connect ChatGPT'],
  'account turned off': ['ChatGPT is turned off, so GPT 6 isn’t available', 'Add a provider', 'Turn on ChatGPT'],
  'logged out of Tesselwick': ['Tesselwick isn’t connected anymore, so Auto isn’t available', 'Choose a model', 'Log in to Tesselwick'],
  'key removed': ['Anthropic isn’t connected anymore, so Claude Opus 5 isn’t available', 'Add a provider', 'Switch to OpenRouter'],
  'key removed, Auto is left': ['OpenAI isn’t connected anymore, so GPT 6 isn’t available', 'Add a provider', 'Switch to Auto'],
  'key removed, others are left': ['OpenAI isn’t connected anymore, so GPT 6 isn’t available', 'Add a provider', 'Choose a model'],
  'the only key removed': ['Anthropic isn’t connected anymore, so Claude Opus 5 isn’t available', 'Add a provider'],
  'its provider refuses': ['Couldn’t load models from Anthropic', 'Switch to OpenRouter', 'Try again'],
  'the lists did not come': ['Couldn’t load models', 'Try again'],
  'none chosen': ['No model chosen', 'Choose a model'],
  'none chosen, the only provider refuses': ['Couldn’t load models from Anthropic', 'Add a provider', 'Try again'],
  'none chosen, no list came': ['Couldn’t load models', 'Try again'],
  'no models': ['No models available', 'Add a provider'],
}

test.each(Object.entries(modelStatusScenarios))('a chat’s model in the state "%s" says so, with a way to continue', (name, input) => {
  const notice = noticeFor(readModelStatus(input))
  // A missing action adds no label, so a notice with one button gives two strings.
  const told = notice ? [notice.text, ...[notice.secondary, notice.action].flatMap((action) => action?.label ?? [])] : []
  expect(told).toEqual(EXPECTED[name as keyof typeof EXPECTED])
  // Only an offer may be dismissed. Without a notice both sides are false, so those scenarios pass
  // too.
  expect(notice?.dismissible ?? false).toBe(notice?.tone === 'offer')
})

test('a model does not count as gone while a provider that may have it is being asked', () => {
  const { catalog, modelURI } = modelStatusScenarios['key removed']
  if (!catalog) throw new Error('The scene has a catalog')
  // Has the type of the missing model's connection but another id, so it might list the same model
  // once it answers.
  const home = { displayName: 'Home', id: 'home' as (typeof catalog.waiting)[number], isOff: false, type: 'anthropic' as const }
  const status = (waiting: string[], connections = [...catalog.connections, home]) =>
    readModelStatus({ catalog: { ...catalog, connections, waiting: waiting as typeof catalog.waiting }, modelURI }).kind
  // The missing model came through an `anthropic` connection. Waiting for `home`, of the same
  // type, keeps the status open, while waiting for `openrouter` doesn't.
  expect(status(['home'])).toBe('loading')
  expect(status(['openrouter'])).toBe('gone')
  // The app's own account doesn't count as a connection yet.
  expect(status(['anthropic'], catalog.connections)).toBe('loading')
  // Undefined means that the chat's model isn't known yet. Null, as in the scenario “none chosen”,
  // means that there is none.
  expect(readModelStatus({ catalog, modelURI: undefined }).kind).toBe('loading')
})

test('a person gets the model that is closest to the one that is gone', () => {
  // The model that is gone is `gpt-5` through `work`. The candidates differ from it in the model,
  // the connection or both.
  const source = { canonicalId: 'gpt-5', providerConfigId: 'work' as never }
  const [newer, same, elsewhere] = [
    listedModel('gpt-6', { config: 'work' }),
    listedModel('gpt-5', { config: 'home' }),
    listedModel('gpt-6', { config: 'home' }),
  ]
  const auto = listedModel('auto')
  const restricted = { ...same, restricted: { message: 'Not in your plan', reason: 'plan' } }
  // The same connection counts for more than the same model, and the order of the list doesn't
  // matter, as `newer` stands last here.
  expect(replacementFor(source, [elsewhere, same, newer], auto)).toBe(newer)
  expect(replacementFor(source, [elsewhere, same], auto)).toBe(same)
  // The restricted copy of `gpt-5` is passed over, although it is the same model. `gpt-6` from
  // `home` still comes before Auto, but the unrelated model in the next check doesn't.
  expect(replacementFor(source, [elsewhere, restricted], auto)).toBe(elsewhere)
  expect(replacementFor(source, [listedModel('other')], auto)).toBe(auto)
  expect(replacementFor(undefined, [newer], auto)).toBe(auto)
})

// A blank name counts as none, so the first name is made from the part after the slash. The second
// id has nothing there and is shown whole. A given name wins, without its outer spaces.
test.each([
  ['anthropic/claude-haiku-5.5', '  ', 'Claude Haiku 5.5'],
  ['openai/', undefined, 'openai/'],
  ['gpt-5', ' GPT-5 ', 'GPT-5'],
])('%s is called by its name', (id, name, shown) => expect(modelDisplayName(id, name)).toBe(shown))

/*
 * Makes up a person's chats, projects, drafts, memories, skills, apps and settings from a seed, as
 * plain data. oldPerson draws its numbers, words and ids from one seeded generator, so the order
 * of the calls is part of the result: a draw added early changes what comes after it. Which chat
 * gets which feature depends on its index instead and stays the same for every seed. Things refer
 * to each other by object, such as a memory to its chat.
 */
import { createSeeded, type Seeded } from './seeded.ts'

// What a person had with an earlier version, independent of any version's files. The makers write it in the format of their version, and
// `things.ts` says what must be there after the upgrade.

export type OldFile = { name: string; bytes: string }
type OldMessage = { id: string; role: 'user' | 'assistant'; at: Date; words: string; sent: OldFile[] }
export type OldChat = {
  id: string
  session: string
  title: string
  createdAt: Date
  updatedAt: Date
  messages: OldMessage[]
  project?: OldProject
  starredAt?: Date
  archivedAt?: Date
  unreadAt?: Date
  /** Files that the agent made, and those that it handed over. */
  work: OldFile[]
  output: OldFile[]
  /** A folder to which the person gave access. */
  granted?: string
  modelURI: string
}
type OldProject = {
  id: string
  /**
   * A second id beside the readable one, made by the generator. For the first project, id is
   * spring-tour, while this starts with prj_.
   */
  legacyId: string
  name: string
  emoji: string
  instructions: string
  folder: string
  createdAt: Date
}
type OldDraft = { id: string; words: string; createdAt: Date; pasted: OldFile[]; project?: OldProject }
type OldMemory = { name: string; text: string; chat: OldChat; updatedAt: Date }
type OldApp = { slug: string; name: string; url: string; guide: string }

export type OldPerson = {
  seeded: Seeded
  chats: OldChat[]
  projects: OldProject[]
  drafts: OldDraft[]
  memories: OldMemory[]
  skills: { name: string; text: string }[]
  apps: OldApp[]
  /** Only this computer's keyring can open these. */
  sealedKeys: string
  settings: { theme: string; dictationSounds: boolean; developerMode: boolean; blockAds: boolean; defaultModelURI: string }
}

const MODEL = 'openai/gpt-5?provider=openai&providerConfigId=mine'
const DAY = 24 * 60 * 60_000
/**
 * Texts that go wrong with careless quoting, escaping or encoding: quotes, a line break, a tab,
 * markup, a $ and several scripts.
 */
const WORDS = [
  'the moon',
  'Ærøskøbing',
  '「旅行」',
  'שלום',
  'a "quoted" word',
  'line\nbreaks',
  'naïve café ☕',
  '<b>tags</b> & $HOME',
  'a\ttab',
]
/**
 * Some hold slashes, a backslash, a colon or a question mark, which makePicked has to replace
 * before it names a folder after the title.
 */
const TITLES = ['Plan the trip', 'Compare prices', 'Brief: Q3', 'Übersicht', 'What is “left”?', 'a/b or c\\d', '旅行の計画']

/** 30 chats and everything else that a person keeps. The same seed gives the same result. */
export function oldPerson(seed = 1, chatCount = 30): OldPerson {
  const seeded = createSeeded(seed)
  const { below, id, pick } = seeded
  // Months count from 0 here, so day(0) is 3 March 2025 at 9:30 UTC, and day(29), when the last of
  // 30 chats begins, is 1 April.
  const day = (number: number) => new Date(Date.UTC(2025, 2, 3, 9, 30) + number * DAY)
  // The number from 0 to 999999 makes equal texts unlikely. That matters for files, which
  // things.ts tells apart by their content.
  const words = (of: string) => `${of}: ${pick(WORDS)}, ${pick(WORDS)} (${below(1e6)})`
  const file = (name: string): OldFile => ({ name, bytes: words(name) })

  const projects = ['Spring tour', 'Garden', 'Taxes 2024'].map((name, index) => ({
    id: name.toLowerCase().replaceAll(' ', '-'),
    legacyId: `prj_${id('', day(index))}`,
    name,
    emoji: ['🌊', '🌱', '🧾'][index],
    instructions: words(`How to help with ${name}`).replaceAll('\n', ' '),
    folder: `/home/sam/${name}`,
    createdAt: day(index),
  }))

  // The remainders combine features. Chat 0 has a project, a star, sent files and a granted
  // folder, and chat 5 is both starred and archived. Projects go round: chats 0, 4 and 8 get the
  // three in turn, and chat 12 the first again. Where a condition is false, the spread adds no key
  // at all.
  const chats = Array.from({ length: chatCount }, (_, index): OldChat => {
    const createdAt = day(index)
    // Chat 7 is the long one. The others have 2 to 7 messages, so there is a last message for
    // updatedAt to come from.
    const count = index === 7 ? 300 : 2 + below(6)
    const messages = Array.from({ length: count }, (__, turn): OldMessage => {
      const at = new Date(createdAt.getTime() + turn * 60_000)
      const role = turn % 2 ? 'assistant' : 'user'
      const sent = turn === 0 && index % 3 === 0 ? [file('notes.txt'), file(`photo ${index}.png`)] : []
      return { id: id('msg_', at), role, at, words: words(`${index}.${turn}`), sent }
    })
    const updatedAt = messages.at(-1)!.at
    return {
      id: `${createdAt.toISOString().slice(0, 10)}-chat-${index}-${below(1e6)}`,
      session: id('ses_', createdAt),
      title: `${TITLES[index % TITLES.length]} ${index}`,
      createdAt,
      updatedAt,
      messages,
      ...(index % 4 === 0 && { project: projects[(index / 4) % projects.length] }),
      ...(index % 5 === 0 && { starredAt: updatedAt }),
      ...(index % 6 === 5 && { archivedAt: updatedAt }),
      ...(index % 7 === 3 && { unreadAt: updatedAt }),
      work: index % 4 === 1 ? [file(`report ${index}.md`), file('data/rows.csv')] : [],
      output: index % 4 === 2 ? [file('plan.pdf'), file('site/index.html')] : [],
      ...(index % 9 === 0 && { granted: `/home/sam/Documents/${index}` }),
      modelURI: MODEL,
    }
  })

  // Memories take chats 0 to 3, so chatCount must be at least 4. Drafts 0 and 1 share one day and
  // 2 and 3 the next, which makes makePicked tell two folders of the same date apart.
  return {
    seeded,
    chats,
    projects,
    drafts: [0, 1, 2, 3].map((index) => ({
      id: `draft-${index}-${below(1e6)}`,
      words: words(`Not sent ${index}`),
      createdAt: day(20 + Math.floor(index / 2)),
      pasted: index % 2 ? [file('pasted.png'), file('list.txt')] : [],
      ...(index === 1 && { project: projects[1] }),
    })),
    memories: [0, 1, 2, 3].map((index) => ({
      name: `What I like ${index}`,
      text: words(`Likes ${index}`),
      chat: chats[index],
      updatedAt: day(index),
    })),
    skills: ['weekly-report', 'trim-video'].map((name) => ({
      name,
      text: `---\nname: ${name}\ndescription: For tests\n---\n\n${words(name)}\n`,
    })),
    apps: ['linear', 'shop-2'].map((slug) => ({
      slug,
      name: slug === 'linear' ? 'Linear' : 'My shop',
      url: `https://${slug}.example/mcp`,
      guide: words(`Guide of ${slug}`).trim(),
    })),
    sealedKeys: `sealed ${below(1e6)}`,
    settings: { theme: 'dark', dictationSounds: false, developerMode: true, blockAds: false, defaultModelURI: MODEL },
  }
}

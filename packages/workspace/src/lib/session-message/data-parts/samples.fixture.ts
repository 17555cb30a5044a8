/*
 * Holds one example payload for each note name in the catalogue, in a single exported object that
 * tests can look up by name. The small constants come first because several payloads reuse them,
 * some by reference and some by spreading. Payloads that share a constant by reference also share
 * its object, so a test that alters one sample in place alters the others too. The ids from
 * `StoreId` are created once, when the module loads, so an expected value should be read from the
 * samples and not written out by hand. Nothing here runs a schema: the compiler checks the shapes,
 * while limits such as `.min(1)` or `.max(MAX_ACTION_ROWS)` only apply once a sample is parsed.
 */
import { StoreId } from '../../ids/store-id.ts'
import type { DataPartName, DataParts } from './catalogue.ts'

// For tests: every note as it is written, with every possible field.

const undone = { at: '2026-05-04T09:30:00.000Z', skipped: 1 }
/**
 * Used under the key `linear` in both `appEvent.apps` and `setupChanges.told.apps`. The record's
 * key carries the slug, since the entry itself has only the display name. Don't confuse it with
 * the `told` fields of `memory` and `setupNews`: those map names to plain strings, such as `tea`
 * to `d1`, and not to objects like this one.
 */
const told = { name: 'Linear', connected: true, device: 'dev_a', fingerprint: 'f1', web: 'https://linear.app' }
/**
 * Shared by `appEvent` and `questionAnswer`. The two entries cover both cases of the optional
 * `account`: present for the connected app, absent for the waiting one. Without `as const`,
 * `standing` would widen to `string` and no longer fit the enum in `SignInProgressSchema`. It is
 * applied to that field alone because on the whole array it would make the array readonly, which a
 * mutable array type doesn't accept. Keep at least one entry, as the schema refuses an empty list.
 */
const signIns = [
  { account: 'sam@example.com', name: 'Linear', slug: 'linear', standing: 'connected' as const },
  { name: 'Notion', slug: 'notion', standing: 'waiting' as const },
]
/**
 * `pageTakeover` and `permissionAnswer` contain this object as it is. `viewContext` spreads it
 * instead, because there the title and URL sit beside further fields: `tab` and `selection` for
 * the page in view, `kind` for the attached chip. `title` is optional in `PageSeenSchema` but
 * required in the chip, so removing it here would break the type of the `attached` sample. The tab
 * lists take only `page.url` and repeat the title as text, so a new title has to be changed there
 * as well.
 */
const page = { title: 'Orders', url: 'https://shop.example/orders' }
/**
 * Marks a tab as held in `browserStatus` and in both tab lists of `viewContext`. The id and title
 * match those of `viewContext.task` and the handle and title in `taskEvent`, so the samples
 * describe one and the same task. Change them together if a test relates a tab to its task.
 */
const heldBy = { id: 'moon', title: 'Compare prices' }

/**
 * The mapped type pairs each name with its own payload. A plain record over the union of payloads
 * would accept a `memory` payload under `project`. A name added to the catalogue fails the type
 * check until it has a sample, but a new optional field raises no error and has to be added by
 * hand. Several values are falsy on purpose of coverage: `minutes: 0`, `durationMs: 0`, `unloaded:
 * false` and `after: null` are real data, which code that tests for truthiness would drop.
 * `downloadsFolder` isn't a named field of `EnvironmentSchema`; it passes through the catchall,
 * which takes any string.
 */
export const DATA_PART_SAMPLES: { [Name in DataPartName]: DataParts[Name] } = {
  actions: { rows: [{ kind: 'permission-refused-app', count: 2, minutes: 0 }] },
  appEvent: {
    ask: 'ask-1',
    carried: true,
    otherComputer: true,
    events: [
      {
        event: 'failed',
        name: 'Linear',
        slug: 'linear',
        account: 'sam',
        detail: 'no such client',
        signIn: { ended: 'refused', web: 'https://linear.app' },
        web: 'https://linear.app',
      },
    ],
    apps: { linear: told },
    signIns,
    notOnCard: [{ slug: 'figma', reason: 'The guide is missing' }],
  },
  asks: {
    asks: [
      {
        file: { name: 'plan.md', path: '/home/sam/plan.md', mount: '/plans/plan.md' },
        target: 'line 4',
        instruction: '',
        excerpt: 'old words',
        context: 'around them',
      },
    ],
  },
  folderChanges: {
    added: [{ path: 'C:\\Users\\sam\\Docs', agentPath: '/c/Users/sam/Docs', device: 'dev_a' }],
    removed: [{ path: '/home/sam/old' }],
  },
  pageTakeover: { tab: 't1', page, stage: 'taken' },
  permissionAnswer: { kind: 'page', target: 't1', answer: 'always', page, through: 'macos', computer: 'Studio', ask: 'ask-1' },
  questionAnswer: {
    ask: 'ask-1',
    partId: StoreId.newPartId(),
    questions: ['Which one?', 'When?'],
    answer: { replies: [{ picked: ['The first', 'my own'] }, { skipped: true }], note: 'Thanks' },
    signIns,
  },
  attachments: {
    files: [
      {
        filename: 'a.png',
        filePath: './attachments/a.png',
        agentPath: '/chats/x/attachments/a.png',
        mimeType: 'image/png',
        modifiedAt: 1_777_000_000_000,
        size: 12,
      },
    ],
    folders: [{ path: '/home/sam/Docs', mountName: 'Docs' }],
  },
  backgroundProcesses: {
    running: [{ id: 'bg_1', command: 'npm start', runningForMs: 900 }],
    ended: [{ id: 'bg_2', command: 'npm test' }],
  },
  branchedFrom: { chat: '2026-05-04-plan-x7', folder: '/w/old', records: '/w/records', title: 'Plan', work: '/w/files' },
  browserStatus: {
    status: 'tabs',
    tabs: [
      {
        id: 't1',
        url: 'about:blank',
        title: 'New',
        openedBy: 'task',
        heldBy,
        onScreen: false,
        asleep: true,
        memoryMb: 120,
        cpuPercent: 3,
        sharedWith: ['t2'],
        unloadsInMin: 9,
        unloaded: false,
      },
    ],
    closed: [{ id: 't3', reason: 'tabCap', title: 'Gone', url: 'https://a.example' }],
  },
  chatChanges: {
    changes: [
      { chat: 'a', field: 'title', before: 'Old', after: 'New' },
      { chat: 'a', field: 'archived', before: false, after: true },
      { chat: 'b', field: 'project', before: 'p1', after: null },
    ],
    undone,
  },
  chatContext: { chats: [{ id: 'a', title: 'Plan', latest: 'Done.', topics: ['launch'] }] },
  project: { project: { id: 'p1', name: 'Moon', about: 'Launch', emoji: '🌙', instructions: 'Be brief', folders: ['/home/sam/moon'] } },
  ratingCard: {},
  requestFailure: { message: 'Too many requests', classification: 'rate-limit' },
  requestNote: { kind: 'budget', text: 'Room is low', status: 'warn' },
  contextRollover: {
    droppedMessages: 40,
    retainedUserMessages: 6,
    summary: 'So far',
    summaryUsage: { cacheReadTokens: 1, cacheWriteTokens: 2, inputTokens: 3, outputTokens: 4, raw: { total: { of: 10 } } },
  },
  dateChange: { date: '2026-05-04' },
  environmentChange: {
    computer: 'macOS 27.0.1',
    platform: 'darwin',
    timeZone: 'Europe/Berlin',
    homeFolder: '/Users/sam',
    outputFolder: '/Users/sam/Tesselwick',
    downloadsFolder: '/Users/sam/Downloads',
    commands: '',
    imageOptions: 'sizes',
  },
  fileChanges: { files: [{ filePath: 'output/a.md', status: 'deleted' }] },
  fileVersions: {
    device: 'dev_a',
    files: [{ path: 'a.md', hostPath: '/home/sam/a.md', hash: 'ff', size: 3, number: 4, copy: '/w/versions/a.md/v4.md', from: 2 }],
    kind: 'before-restore',
  },
  fromChat: { kind: 'assignment', text: 'Compare prices', call: { handle: 'moon', partId: StoreId.newPartId() } },
  intent: { text: 'They came from the gallery' },
  jobEvent: {
    events: [{ command: 'npm test', durationMs: 0, exitCode: 1, id: 'bg_2', logFilePath: 'bg_2.log', status: 'termination-uncertain' }],
  },
  maxSteps: { maxStepCount: 500 },
  memory: {
    tells: 'changes',
    memories: [{ name: 'tea', text: 'Likes tea', from: 'Plan', at: 1_777_000_000_000 }],
    forgotten: ['coffee'],
    more: 0,
    sentAt: 1_777_000_000_001,
    told: { tea: 'd1' },
  },
  messageGap: { minutes: 90 },
  modelChange: {
    from: { modelId: 'a-1', name: 'A', provider: 'openai', providerName: 'Mine', contextLength: 200_000 },
    to: { modelId: 'b-2' },
  },
  outputLimit: { continuations: 3 },
  setupChanges: {
    changes: [
      {
        kind: 'project',
        change: 'changed',
        name: 'Moon',
        project: { id: 'p1', before: { name: 'Sun', color: 'red', icon: 'sun' }, after: { name: 'Moon', emoji: '🌙' } },
        fields: [
          { field: 'name', before: 'Sun', after: 'Moon' },
          { field: 'emoji', before: null, after: '🌙' },
          { field: 'retired', before: true, after: false },
        ],
      },
      { kind: 'memory', change: 'added', name: 'tea', memory: { before: null, after: 'Likes tea' } },
    ],
    told: { apps: { linear: told, figma: null }, skills: { 'skill:pdf': 'f2', 'skill:old': null }, memory: { tea: 'd1', coffee: null } },
    undone,
    memoryUndone: undone,
  },
  setupNews: { changes: [{ change: 'added', kind: 'skill', name: 'pdf' }], told: { 'skill:pdf': 'f2' } },
  signedIn: { waitedFor: 'image' },
  skillMentions: { skills: [{ name: 'pdf' }] },
  stepFacts: {
    step: StoreId.newPartId(),
    settled: true,
    apps: [{ app: 'linear', tool: 'search', calls: 3, failed: 1, ms: 420 }],
    counts: [{ count: 3, label: 'issues' }],
    files: [{ path: '/home/sam/a.md', change: 'read', via: 'command' }],
    hosts: ['shop.example'],
    moreFiles: 2,
  },
  taskEvent: {
    events: [
      {
        sessionId: StoreId.newSessionId(),
        handle: 'moon',
        title: 'Compare prices',
        status: 'overdue',
        activeMs: 60_000,
        tokens: 9000,
        cachedTokens: 8000,
        summary: 'Reading',
        ended: 'Stopped',
        stoppedBy: 'app',
        files: ['/home/sam/a.md'],
        needs: ['a key'],
        refused: ['tesselwick task new'],
        resumable: true,
        running: [{ id: 'bg_1', command: 'npm start', runningForMs: 900 }],
        tabs: [{ id: 't1', url: 'https://a.example' }, { id: 't2' }],
        chatQuestions: ['Which one?'],
        steps: ['read a.example'],
        inFlight: 'npm test',
      },
    ],
  },
  toolResultsCleared: { results: 12, through: StoreId.newMessageId() },
  unknown: { originalType: 'data-later', reason: 'no schema for data-later' },
  viewContext: {
    screen: 'apps',
    app: {
      name: 'Linear',
      slug: 'linear',
      standing: 'unknown',
      site: 'linear.app',
      reading: { title: 'Issue 4', tool: 'get_issue', args: '{"id":4}' },
    },
    page: {
      ...page,
      tab: 't1',
      theirs: true,
      selection: 'two words',
      focus: 'the search box',
      tabs: [{ id: 't1', title: 'Orders', url: page.url, heldBy }],
    },
    chat: { id: 'a', title: 'Plan' },
    file: { path: '/home/sam/a.md', mount: '/work/a.md', agentPath: '/home/sam/a.md' },
    folder: { display: '~/Docs', mount: '/work/Docs', selected: ['a.md'] },
    task: { id: 'moon', title: 'Compare prices', status: 'working', step: 'Reading' },
    tasks: [{ id: 'moon', title: 'Compare prices', status: 'done' }],
    tabs: [{ title: 'Orders', at: page.url, id: 't1', heldBy }],
    chosen: [{ kind: 'folder', path: '/home/sam/Docs', mount: '/work/Docs', agentPath: '/home/sam/Docs' }],
    attached: [
      { kind: 'paths', items: [{ kind: 'file', path: '/home/sam/a.md' }] },
      { kind: 'page', ...page },
      { kind: 'screen', title: 'Skills', url: '/skills' },
      { kind: 'chat', id: 'a', title: 'Plan' },
    ],
    question: { text: 'Which one?', at: 1, of: 2, choices: ['The first'] },
    url: '/apps/linear',
  },
  workSummary: { words: 'Compared prices in three shops' },
  workspaceInstructions: { file: '/home/sam/Tesselwick/AGENTS.md', instructions: 'Be brief' },
}

/*
 * Checks which step `currentSetupStep` picks and which one `stepBefore` offers for going back. The
 * table lays a few changed facts over `FACTS` and compares both answers for a given record. The
 * second test plays 3000 random walks of up to twelve moves, then answers straight on until "look"
 * and finally swaps in `finishedRecord`. Facts and records are replaced, not modified, so every
 * walk can begin with the same `FACTS`.
 */
import { expect, test } from 'vitest'
import { seededRandom } from './seeded-random.ts'
import { currentSetupStep, SETUP_STEPS, stepBefore, type SetupFacts, type SetupRecord, type SetupStep } from './setup.ts'

const FACTS: SetupFacts = {
  hasTesselwickAccount: false,
  hasOwnAI: false,
  hasUsableAI: false,
  hasPlatform: true,
  notificationsAskable: true,
  hasWorkspace: true,
  folderSettled: false,
  hasChats: false,
  lostFolder: null,
  testedBefore: true,
}
const answered = (...steps: SetupStep[]): SetupRecord => ({ answered: Object.fromEntries(steps.map((step) => [step, 1])) })
const finishedRecord: SetupRecord = { ...answered(...SETUP_STEPS), finishedAt: 1 }

test.each<[string, Partial<SetupFacts>, SetupRecord, SetupStep | null, SetupStep | null]>([
  ['a first launch asks for the folder alone', { hasWorkspace: false, testedBefore: false }, answered(), 'folder', null],
  ['whoever tested is greeted first', {}, answered(), 'welcome-back', null],
  ['a folder in the app’s own data is chosen anew', {}, answered('welcome-back'), 'folder', null],
  ['without an AI, one is chosen', { folderSettled: true, testedBefore: false }, answered(), 'ai', null],
  [
    'an AI that is there is not asked for',
    { folderSettled: true, testedBefore: false, hasUsableAI: true },
    answered(),
    'notifications',
    null,
  ],
  ['of an own AI, a model is chosen', { hasOwnAI: true }, answered('welcome-back', 'folder', 'ai'), 'model', 'ai'],
  [
    'Back passes over what is no choice any more',
    {},
    answered('welcome-back', 'folder', 'ai', 'model', 'notifications'),
    'look',
    'notifications',
  ],
  ['a lost log-in raises nothing later', {}, finishedRecord, null, null],
  ['a lost folder does', { hasWorkspace: false }, finishedRecord, 'folder', null],
  [
    'a step that is new shows by itself',
    {},
    { ...finishedRecord, answered: answered('welcome-back', 'folder', 'ai', 'model', 'notifications', 'account').answered },
    'look',
    null,
  ],
])('%s', (_, facts, record, step, back) => {
  const known = { ...FACTS, ...facts }
  expect(currentSetupStep(known, record)).toBe(step)
  // Where no step is shown, `step` itself is null and is compared, so such rows expect null for
  // Back too.
  expect(step && stepBefore(known, record, step)).toBe(back)
})

test('setup ends whatever the facts, Back and restarts do, and never comes back', () => {
  const random = seededRandom(25)
  const isTrue = () => random() < 0.5
  const astray: SetupStep[] = []
  for (let walk = 0; walk < 3000; walk++) {
    let facts = FACTS
    let record: SetupRecord = { answered: {} }
    const change = () => {
      // `hasWorkspace` has to stay out of this list: without a workspace the step is "folder" even
      // when it was answered, so the loops below would not get past it.
      const names = ['hasTesselwickAccount', 'hasOwnAI', 'hasUsableAI', 'notificationsAskable', 'testedBefore', 'folderSettled'] as const
      facts = { ...facts, [names[Math.floor(random() * names.length)]]: isTrue() }
    }
    const answer = (step: SetupStep) => {
      // Answering the step that the person went back to drops `backTo`; answering another one
      // keeps it.
      const { backTo, ...kept } = record
      record = { ...kept, ...(backTo !== step && { backTo }), answered: { ...kept.answered, [step]: 1 } }
    }
    for (let move = 0; move < 12; move++) {
      const step = currentSetupStep(facts, record)
      if (!step || step === 'look') break
      const back = stepBefore(facts, record, step)
      const dice = random()
      // The chances are 30% for a changed fact, 10% for a restart, which loses `backTo`, and 20%
      // for Back. The rest answers the step, as does a Back that has nowhere to lead.
      if (dice < 0.3) change()
      else if (dice < 0.4) record = { answered: record.answered }
      else if (dice < 0.6 && back) {
        record = { ...record, backTo: back }
        // Collected and compared once at the end, so a failure lists all the steps that Back
        // missed.
        if (currentSetupStep(facts, record) !== back) astray.push(back)
      } else answer(step)
    }
    // From here on the person only moves forward, even if the facts change.
    let pages = 0
    for (let step = currentSetupStep(facts, record); step !== 'look'; step = currentSetupStep(facts, record)) {
      expect(step).not.toBeNull()
      answer(step!)
      change()
      // An answered step isn't asked again while moving forward, so more pages than there are
      // steps would mean that setup goes round in circles.
      expect(++pages).toBeLessThanOrEqual(SETUP_STEPS.length)
    }
    record = finishedRecord
    for (let month = 0; month < 5; month++) {
      change()
      expect(currentSetupStep(facts, record)).toBeNull()
    }
  }
  expect(astray).toEqual([])
})

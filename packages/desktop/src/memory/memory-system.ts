/*
 * Plays the operating system and the person in front of it. Methods look up `answers` at the
 * moment they are called, so a test can change the outcome between two calls. Successful actions
 * are added to `done` and shown notifications to `notifications`, while `tell` publishes system
 * news to the listeners of `on`.
 */
import { createPublisher } from '@tesselwick/shared/publisher.ts'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import type { Notification, Screen, System } from '../types/system.ts'
import { rethrow } from './rethrow.ts'

/** How the test's person and system answer. May be changed at any time. */
type SystemAnswers = {
  /** What the next dialogs return. If it is empty, the person cancels. */
  chosen: string[]
  /** The reason why nothing can be sealed, if so. */
  withoutKeyring: string | undefined
  /** The reason why opening, showing, copying and trashing fail, if so. */
  failure: string | undefined
  screens: Screen[]
  pointer: { x: number; y: number } | undefined
  idleSeconds: number | undefined
}

type SystemNews = { suspend: void; resume: void; screens: Screen[] }

export type MemorySystem = System & {
  answers: SystemAnswers
  /** What the system was asked to do, oldest first. No file is touched. */
  done: { what: 'trash' | 'openAddress' | 'openPath' | 'reveal' | 'copyFiles'; with: unknown }[]
  notifications: Notification[]
  tell<Name extends keyof SystemNews>(name: Name, value: SystemNews[Name]): void
}

const SCREEN: Bounds = { left: 0, top: 0, width: 1920, height: 1080 }
type Bounds = Screen['bounds']

export function createMemorySystem(): MemorySystem {
  const news = createPublisher<SystemNews>(rethrow)
  const notifications: Notification[] = []
  const done: MemorySystem['done'] = []
  const answers: SystemAnswers = {
    chosen: [],
    withoutKeyring: undefined,
    failure: undefined,
    screens: [{ id: '1', bounds: SCREEN, workArea: SCREEN, scale: 1, isPrimary: true }],
    pointer: undefined,
    idleSeconds: undefined,
  }
  // Shared by `seal` and `unseal`, so a missing keyring fails both with the same reason.
  const sealing = async (): Promise<Result<void>> => (answers.withoutKeyring ? fail(new Error(answers.withoutKeyring)) : ok())
  // Makes one method for each kind of action. A failing call returns the error and leaves no entry
  // in `done`.
  const doing =
    (what: MemorySystem['done'][number]['what']) =>
    async (given: unknown, options?: object): Promise<Result<void>> => {
      if (answers.failure) return fail(new Error(answers.failure))
      // With options the entry holds the pair `[given, options]`, otherwise the bare value.
      done.push({ what, with: options ? [given, options] : given })
      return ok()
    }
  return {
    answers,
    done,
    notifications,
    // Telling `screens` doesn't change `answers.screens`, which the method `screens` returns.
    tell: (name, value) => news.publish(name, value),
    // Choices aren't used up: the next dialog returns them again. With `chosen` set to `['a',
    // 'b']`, a dialog for a single file gives `['a']`.
    chooseFiles: async ({ several = false } = {}) => ok(answers.chosen.slice(0, several ? undefined : 1)),
    // An empty `chosen` gives a successful undefined: canceling is not a failure.
    chooseFolder: async () => ok(answers.chosen[0]),
    chooseSavePath: async () => ok(answers.chosen[0]),
    async notify(notification) {
      notifications.push(notification)
      return ok({
        withdraw() {
          const index = notifications.indexOf(notification)
          // Finds the notification by identity. Once it is gone the index is -1, and without the
          // check `splice` would remove the last one instead.
          if (index !== -1) notifications.splice(index, 1)
        },
      })
    },
    async seal(secret) {
      const working = await sealing()
      // The prefix lets `unseal` tell its own values from others: `hi` becomes `memory.aGk=`.
      return working.ok ? ok(`memory.${Buffer.from(secret).toString('base64')}`) : working
    },
    async unseal(sealed) {
      const working = await sealing()
      if (!working.ok) return working
      if (!sealed.startsWith('memory.')) return fail(new Error('This was not locked by this computer’s keyring.'))
      return ok(Buffer.from(sealed.slice('memory.'.length), 'base64').toString())
    },
    sealing,
    trash: doing('trash'),
    openAddress: doing('openAddress'),
    openPath: doing('openPath'),
    reveal: doing('reveal'),
    copyFiles: doing('copyFiles'),
    dragFiles: (files) => ({ 'text/plain': files.map(({ path }) => path).join('\n') }),
    screens: async () => answers.screens,
    pointer: async () => answers.pointer,
    idleSeconds: async () => answers.idleSeconds,
    on: (name, listener) => news.subscribe(name, listener),
    stop() {},
  }
}

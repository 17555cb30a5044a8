/*
 * Receives scriptlet calls through the channel and changes the page's own globals and elements
 * accordingly. The scriptlets share a few helpers: `finds` turns an argument into a test,
 * `onOwner` waits for the object that holds a property, `change` puts a proxy before a function,
 * and `keepAway` repeats a removal as the document changes. A call that throws sends its name
 * back, and those after it still run.
 */
import type { ScriptChannel } from '@tesselwick/desktop/types/partitions.ts'
import type { ScriptletCall, ScriptletName } from './scriptlet-names.ts'

/**
 * The scriptlets that lists may apply to a page's own scripts, under the names that lists use. Runs in every frame, in the page's own
 * context. Injected as text.
 */
export function runScriptlets(channel: ScriptChannel) {
  type Owner = Record<string, unknown>
  type Work = (...args: unknown[]) => unknown
  const page = globalThis as unknown as Owner
  // Taken before 'prevent-setTimeout' can replace it. Through the replaced function, the empty
  // timer in `preventTimer` could match the filter itself and call itself without end.
  const begin = setTimeout
  const isOwner = (value: unknown): value is Owner => (typeof value === 'object' && value !== null) || typeof value === 'function'

  /** Matches a regular expression between slashes, or else a plain text. A leading "!" inverts the match. */
  function finds(wanted = ''): (text: unknown) => boolean {
    // "!/ads?/i" gives the pattern /ads?/i with `isNot` set, so "Ads" is refused and "news"
    // accepted. An empty or missing argument accepts every text, since each text includes ''.
    const isNot = wanted.startsWith('!')
    const text = isNot ? wanted.slice(1) : wanted
    const [, source, flags] = /^\/(.+)\/([a-z]*)$/.exec(text) ?? []
    const pattern = source ? new RegExp(source, flags) : undefined
    return (given) => (pattern ? pattern.test(String(given)) : String(given).includes(text)) !== isNot
  }
  /** Calls `place` with the object that holds the last property of a chain such as "a.b.c", as soon as that object exists. */
  function onOwner(chain: string, place: (owner: Owner, name: string) => void, owner: Owner = page) {
    const dot = chain.indexOf('.')
    if (dot < 0) return place(owner, chain)
    const [name, rest] = [chain.slice(0, dot), chain.slice(dot + 1)]
    let value = owner[name]
    if (isOwner(value)) return onOwner(rest, place, value)
    // For "a.b.c" with no `a` yet, this accessor stands in for `a`. Once the page assigns an
    // object, the walk goes on in it with "b.c". The accessor stays, so an object assigned later
    // is treated too.
    Object.defineProperty(owner, name, {
      configurable: true,
      get: () => value,
      set(next: unknown) {
        value = next
        if (isOwner(next)) onOwner(rest, place, next)
      },
    })
  }
  const abort = () => {
    throw new ReferenceError(Math.random().toString(36).slice(2))
  }
  /** Replaces a function. Each call runs what `instead` returns, or the original if it returns nothing. */
  function change(owner: Owner, name: string, instead: (args: unknown[]) => (() => unknown) | undefined) {
    const real = owner[name] as Work
    // A proxy passes everything but calls through, so properties such as `length` still come from
    // the original.
    owner[name] = new Proxy(real, {
      apply: (target, self, args: unknown[]) => {
        const other = instead(args)
        return other ? other() : Reflect.apply(target, self, args)
      },
    })
  }
  function preventTimer(name: 'setTimeout' | 'setInterval', wanted?: string, delay?: string) {
    const isWanted = finds(wanted)
    // "100" accepts only timers of 100 ms, "!100" all others, and no delay accepts every timer.
    const isDelay = (given: unknown) => !delay || (delay.startsWith('!') ? Number(given) !== +delay.slice(1) : Number(given) === +delay)
    // A prevented timer still starts an empty one, so the page gets a real id that it can clear. A
    // timer without a delay counts as 0.
    change(page, name, ([work, after = 0]) => (isWanted(work) && isDelay(after) ? () => begin(() => {}) : undefined))
  }
  /** Removes matching elements now and whenever the page changes. */
  function keepAway(selector: string, remove: (element: Element) => unknown) {
    const look = () => document.querySelectorAll(selector).forEach(remove)
    look()
    // A removal is a change too and calls `look` again. With a selector that still matches
    // afterwards, `remove` must therefore leave an element alone once nothing is left to remove,
    // or this would never settle.
    new MutationObserver(look).observe(document, { attributes: true, childList: true, subtree: true })
  }
  // Functions, so that each use gets its own array or object, and so that the constant `undefined`
  // differs from a name that isn't here.
  const CONSTANTS: Record<string, () => unknown> = {
    undefined: () => undefined,
    null: () => null,
    true: () => true,
    false: () => false,
    "''": () => '',
    '': () => '',
    '[]': () => [],
    '{}': () => ({}),
    emptyArr: () => [],
    emptyObj: () => ({}),
    // The outer function makes the constant, and the inner one is the constant.
    noopFunc: () => () => {},
    trueFunc: () => () => true,
    falseFunc: () => () => false,
    noopPromiseResolve: () => () => Promise.resolve(new Response()),
    noopPromiseReject: () => () => Promise.reject(new Error()),
  }

  const scriptlets: Record<ScriptletName, (...args: string[]) => void> = {
    'abort-current-script'(chain, wanted) {
      const isWanted = finds(wanted)
      // The script that is running while the trap is set, if there is one, is let through.
      const running = document.currentScript
      onOwner(chain, (owner, name) => {
        let value = owner[name]
        const check = () => {
          // This is null in callbacks and modules, so only a classic script is stopped, while it
          // first runs.
          const script = document.currentScript
          if (script && script !== running && isWanted(script.textContent)) abort()
        }
        Object.defineProperty(owner, name, {
          configurable: true,
          get() {
            check()
            return value
          },
          set(next: unknown) {
            check()
            value = next
          },
        })
      })
    },
    'abort-on-property-read': (chain) =>
      onOwner(chain, (owner, name) => Object.defineProperty(owner, name, { configurable: true, get: abort, set() {} })),
    'abort-on-property-write': (chain) =>
      onOwner(chain, (owner, name) => {
        // Read before the accessor replaces it: reads keep giving this value, while writes throw.
        const value = owner[name]
        Object.defineProperty(owner, name, { configurable: true, get: () => value, set: abort })
      }),
    'json-prune'(paths) {
      const prune = (value: unknown) => {
        // "data.ads id" holds two paths: the first deletes `ads` from `data`, the second `id` from
        // the top. If a step is missing, `owner` becomes undefined and nothing is deleted.
        for (const path of paths.split(' ').filter(Boolean)) {
          const names = path.split('.')
          const last = names.pop() ?? ''
          let owner = value
          for (const name of names) owner = isOwner(owner) ? owner[name] : undefined
          if (isOwner(owner)) delete owner[last]
        }
        return value
      }
      JSON.parse = new Proxy(JSON.parse, { apply: (target, self, args) => prune(Reflect.apply(target, self, args)) })
      // `Response.json` doesn't go through the page's `JSON.parse`, so it needs a proxy of its
      // own. It gives a promise, so pruning waits for the result.
      const answers = Response.prototype as { json: (this: Response) => Promise<unknown> }
      answers.json = new Proxy(answers.json, { apply: (target, self, args: []) => Reflect.apply(target, self, args).then(prune) })
    },
    'prevent-addEventListener'(type, wanted) {
      const [isType, isWanted] = [finds(type), finds(wanted)]
      // Elements, the document and the window inherit this method, so one change covers them. A
      // listener function is matched by its source text.
      const prototype = EventTarget.prototype as unknown as Owner
      change(prototype, 'addEventListener', ([kind, work]) => (isType(kind) && isWanted(work) ? () => {} : undefined))
    },
    'prevent-fetch'(wanted) {
      const isWanted = finds(wanted)
      // As text, a `Request` would be "[object Request]", which no address filter could match.
      const addressOf = (asked: unknown) => (asked instanceof Request ? asked.url : asked)
      change(page, 'fetch', ([asked]) => (isWanted(addressOf(asked)) ? () => Promise.resolve(new Response('')) : undefined))
    },
    'prevent-setInterval': (wanted, delay) => preventTimer('setInterval', wanted, delay),
    'prevent-setTimeout': (wanted, delay) => preventTimer('setTimeout', wanted, delay),
    'prevent-window-open'(wanted) {
      const isWanted = finds(wanted)
      // Null is also what `open` returns when the browser blocks a window.
      change(page, 'open', ([address]) => (isWanted(address) ? () => null : undefined))
    },
    'remove-attr': (names, selector) =>
      names.split('|').forEach((name) => keepAway(selector || `[${name}]`, (element) => element.removeAttribute(name))),
    'remove-class': (names, selector) =>
      names
        .split('|')
        .forEach((name) =>
          keepAway(selector || `.${name}`, (element) => element.classList.contains(name) && element.classList.remove(name)),
        ),
    'set-constant'(chain, wanted) {
      // "-1.5" becomes the number -1.5, while "12px" is neither a name nor a number and changes
      // nothing.
      const constant = CONSTANTS[wanted] ?? (/^-?\d+(\.\d+)?$/.test(wanted) ? () => Number(wanted) : undefined)
      if (!constant) return
      const value = constant()
      // The empty setter swallows the page's writes. Without one, a write would throw in strict
      // code.
      onOwner(chain, (owner, name) => Object.defineProperty(owner, name, { configurable: true, get: () => value, set() {} }))
    },
  }

  channel.onMessage((value) => {
    for (const { args, name } of value as ScriptletCall[]) {
      // Caught for each call, so that one bad argument doesn't cost the others.
      try {
        scriptlets[name](...args)
      } catch {
        channel.send(name)
      }
    }
  })
}

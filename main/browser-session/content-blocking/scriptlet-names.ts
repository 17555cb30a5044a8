/** The names that lists use. */
const NAMES = {
  'abort-current-script': ['acs', 'abort-current-inline-script', 'acis'],
  'abort-on-property-read': ['aopr'],
  'abort-on-property-write': ['aopw'],
  'json-prune': [],
  'prevent-addEventListener': ['addEventListener-defuser', 'aeld'],
  'prevent-fetch': ['no-fetch-if'],
  'prevent-setInterval': ['no-setInterval-if', 'nosiif'],
  'prevent-setTimeout': ['no-setTimeout-if', 'nostif'],
  'prevent-window-open': ['window.open-defuser', 'nowoif', 'no-window-open-if'],
  'remove-attr': ['ra'],
  'remove-class': ['rc'],
  'set-constant': ['set'],
} satisfies Record<string, string[]>

/**
 * `satisfies` keeps the keys of `NAMES` literal, so a name added there is a type error in
 * `runScriptlets` until it has a scriptlet.
 */
export type ScriptletName = keyof typeof NAMES
/** Lists can only name the app's own scriptlets and give their arguments. */
export type ScriptletCall = { name: ScriptletName; args: string[] }

/**
 * Each full name also leads to itself, so one lookup serves both spellings.
 */
const byName = new Map(Object.entries(NAMES).flatMap(([name, others]) => [name, ...others].map((one) => [one, name as ScriptletName])))

/**
 * "acs.js" loses its ending and gives 'abort-current-script'. An unknown name gives undefined.
 */
export const nameOfScriptlet = (name: string): ScriptletName | undefined => byName.get(name.replace(/\.js$/, ''))

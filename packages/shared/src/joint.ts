/**
 * Something that one room uses and another one gives, without either importing the other. The user declares it and reads it by a call;
 * the giver lists `joint.from(value)` among what its room gives. The app's start puts them together, and says so when one is missing.
 */
export type Joint<Value> = AnyJoint & {
  (): Value
  from: (value: Value) => Gift
}
type AnyJoint = { readonly label: string }

/** One value for one joint. `give` answers what takes it back, for tests and for processes of a single room. */
type Gift = { joint: AnyJoint; give: () => () => void }

/** `alone` is what the user works with where nothing was given: in its own tests, and in a process without the other room. */
export function joint<Value>(label: string): Joint<Value | undefined>
export function joint<Value>(label: string, alone: Value): Joint<Value>
export function joint<Value>(label: string, alone?: Value): Joint<Value | undefined> {
  let current = alone
  const own: Joint<Value | undefined> = Object.assign(() => current, {
    label,
    from: (value: Value | undefined): Gift => ({
      joint: own,
      give() {
        const before = current
        current = value
        return () => void (current = before)
      },
    }),
  })
  return own
}

export type Joined = {
  /** What it uses of others, each of which exactly one of them gives. */
  needs?: readonly AnyJoint[]
  /** What others use of it. It is there before anything of theirs starts. */
  gives?: readonly Gift[]
}

/** Puts together what rooms give and need. Throws, naming each one that is missing, given twice or given to nobody. */
export function joinAll(rooms: readonly Joined[]): void {
  const needed = new Set(rooms.flatMap(({ needs = [] }) => needs))
  const gifts = rooms.flatMap(({ gives = [] }) => gives)
  const given = gifts.map(({ joint: each }) => each)
  const faults = [
    ...[...needed].filter((each) => !given.includes(each)).map(({ label }) => `no room gives "${label}"`),
    ...given.filter((each, at) => given.indexOf(each) !== at).map(({ label }) => `"${label}" is given twice`),
    ...given.filter((each) => !needed.has(each)).map(({ label }) => `no room needs "${label}"`),
  ]
  if (faults.length) throw new Error(`The rooms don't fit together: ${faults.join(', ')}`)
  for (const gift of gifts) gift.give()
}

/**
 * Lets one room use something from another without either importing the other. The user declares the joint and calls it to read the value;
 * the giver lists `joint.from(value)` in its `gives`. When the app starts, `joinAll` connects them and reports any that are missing.
 */
export type Joint<Value> = AnyJoint & {
  (): Value
  from: (value: Value) => Gift
}
type AnyJoint = { readonly label: string }

/** One value for one joint. `give` returns a function that takes the value back, for tests and for processes with a single room. */
type Gift = { joint: AnyJoint; give: () => () => void }

/** `alone` is the value until a room gives one: in the user's own tests, and in a process without the other room. */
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
  /** What this room uses from others. Exactly one other room must give each. */
  needs?: readonly AnyJoint[]
  /** What this room gives to others. It is available before any room starts. */
  gives?: readonly Gift[]
}

/** Connects what rooms give and need. Throws an error that names each joint that is missing, given twice or not needed by any room. */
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

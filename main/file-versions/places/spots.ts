/** A name in a folder, whichever path that folder has by now. */
export type Spot<Each> = { in: Each; name: string }
type Drawn<Each> = { spot?: Spot<Each>; inside: Map<string, Each | undefined> }

/** Moves something to another spot in a picture of the disk, or takes it out. */
export function move<Each extends Drawn<Each>>(thing: Each, spot: Spot<Each> | undefined): void {
  const { spot: before } = thing
  if (before?.in.inside.get(before.name) === thing) before.in.inside.set(before.name, undefined)
  thing.spot = spot
  spot?.in.inside.set(spot.name, thing)
}

export const isSameSpot = <Each>(one: Spot<Each> | undefined, other: Spot<Each> | undefined): boolean =>
  one?.in === other?.in && one?.name === other?.name

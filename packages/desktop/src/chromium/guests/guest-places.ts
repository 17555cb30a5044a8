import type { GuestPart, HeldGuest } from './held-guest.ts'

type Place = { x: number; y: number }

/** Converts a position in a frame to one in the page around it. */
export async function placeInPage(one: HeldGuest, part: GuestPart, frame: string, place: Place): Promise<Place> {
  // Within a part, positions are relative to its outermost frame.
  const around = frame === part.targetId ? part.parent : part
  if (!around) return place
  const corner = await cornerOf(around, frame)
  return placeInPage(one, around, around.targetId, { x: place.x + corner.x, y: place.y + corner.y })
}

async function cornerOf({ session }: GuestPart, frameId: string): Promise<Place> {
  try {
    const { backendNodeId } = await session.send('DOM.getFrameOwner', { frameId })
    const { model } = await session.send('DOM.getBoxModel', { backendNodeId })
    const [x, y] = model.content
    return { x, y }
  } catch {
    // The frame is gone.
    return { x: 0, y: 0 }
  }
}

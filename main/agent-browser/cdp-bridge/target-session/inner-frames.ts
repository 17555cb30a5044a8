import type { CdpParams } from '../cdp-messages.ts'

type AxNode = { nodeId: string; parentId?: string; childIds?: string[]; backendDOMNodeId?: number; role?: { value?: unknown } }
type Tree = { nodes?: AxNode[] }
type Described = { node?: { frameId?: string; contentDocument?: { documentURL?: string } } }

export const FRAME_TREE = 'Accessibility.getFullAXTree'

/** Frames that hold each other for ever, or thousands of them, must not hold up a snapshot. */
const DEEPEST = 8
const MOST_FRAMES = 50

type InnerFramesInput = {
  /** Asks the page or the frame whose tree it is. */
  ask: (method: string, params: CdpParams) => Promise<unknown>
  hides: (address: string | undefined) => boolean
}

/**
 * The tree of a frame with those of the frames in it. The program looks into the frames of a page by itself and no deeper, yet works with
 * whatever it finds in their trees. Frames of other sites have trees of their own, whose elements it could not name here.
 */
export async function withInnerFrames(tree: unknown, { ask, hides }: InnerFramesInput): Promise<unknown> {
  let left = MOST_FRAMES
  async function open({ nodes = [] }: Tree, depth: number): Promise<AxNode[]> {
    const opened: AxNode[] = []
    for (const node of nodes) {
      const inner = isFrame(node) && depth < DEEPEST && left-- > 0 ? await nodesIn(node, depth) : []
      // Its document has no line of its own, as in the trees that the program asks for.
      const [root, ...others] = inner
      if (!root) opened.push(node)
      else {
        opened.push({ ...node, childIds: root.childIds ?? [] })
        opened.push(...others.map((one) => (one.parentId === root.nodeId ? { ...one, parentId: node.nodeId } : one)))
      }
    }
    return opened
  }
  async function nodesIn({ backendDOMNodeId, nodeId: owner }: AxNode, depth: number): Promise<AxNode[]> {
    try {
      const { node } = (await ask('DOM.describeNode', { backendNodeId: backendDOMNodeId, depth: 1 })) as Described
      if (!node?.contentDocument || node.frameId === undefined || hides(node.contentDocument.documentURL)) return []
      const inner = await open((await ask(FRAME_TREE, { frameId: node.frameId })) as Tree, depth + 1)
      const own = (id: string) => `${owner}/${id}`
      return inner.map(({ childIds, nodeId, parentId, ...rest }) => ({
        ...rest,
        nodeId: own(nodeId),
        ...(parentId !== undefined && { parentId: own(parentId) }),
        ...(childIds && { childIds: childIds.map(own) }),
      }))
    } catch {
      return [] // The frame has gone meanwhile.
    }
  }
  return { ...(tree as Tree), nodes: await open(tree as Tree, 0) }
}

const isFrame = ({ backendDOMNodeId, role }: AxNode) =>
  backendDOMNodeId !== undefined && (role?.value === 'Iframe' || role?.value === 'IframePresentational')

import type { CdpParams } from '../cdp-messages.ts'

type AxNode = { nodeId: string; parentId?: string; childIds?: string[]; backendDOMNodeId?: number; role?: { value?: unknown } }
type Tree = { nodes?: AxNode[] }
type Described = { node?: { frameId?: string; contentDocument?: { documentURL?: string } } }

export const FRAME_TREE = 'Accessibility.getFullAXTree'

/** Frames that contain each other endlessly, or thousands of frames, must not hold up a snapshot. */
const DEEPEST = 8
const MOST_FRAMES = 50

type InnerFramesInput = {
  /** Sends a command to the page or frame that the tree belongs to. */
  ask: (method: string, params: CdpParams) => Promise<unknown>
  hides: (address: string | undefined) => boolean
}

/**
 * Adds the trees of inner frames to a frame's tree. The program itself looks only one level into a page's frames, but works with whatever
 * it finds in their trees. Frames of other sites are left out: their elements can't be addressed from here.
 */
export async function withInnerFrames(tree: unknown, { ask, hides }: InnerFramesInput): Promise<unknown> {
  let left = MOST_FRAMES
  async function open({ nodes = [] }: Tree, depth: number): Promise<AxNode[]> {
    const opened: AxNode[] = []
    for (const node of nodes) {
      const inner = isFrame(node) && depth < DEEPEST && left-- > 0 ? await nodesIn(node, depth) : []
      // The frame's document gets no line of its own, as in the trees that the program asks for.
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
      return [] // The frame no longer exists.
    }
  }
  return { ...(tree as Tree), nodes: await open(tree as Tree, 0) }
}

const isFrame = ({ backendDOMNodeId, role }: AxNode) =>
  backendDOMNodeId !== undefined && (role?.value === 'Iframe' || role?.value === 'IframePresentational')

export {
  MessageScroller,
  MessageScrollerButton,
  MessageScrollerContent,
  MessageScrollerItem,
  MessageScrollerProvider,
  MessageScrollerViewport,
  useMessageScroller,
  useMessageScrollerScrollable,
  useScrollOwner,
  type ScrollerCommands,
} from './message-scroller.tsx'
export { ScrollPin } from './scroll-pin.tsx'

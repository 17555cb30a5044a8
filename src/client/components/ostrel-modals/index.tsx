/**
 * The dialogs that any place of the window can open. Each reads its own slot (`ostrelModalAtom`) and draws nothing until it is opened;
 * opening one takes the place of another.
 */
export const OstrelModals = () => null

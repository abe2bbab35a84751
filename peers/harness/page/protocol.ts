/** ID under which the app knows the agent's folder. */
export const WORKSPACE_ID = 'main';

/** Prefix of the lines at the top of a reply that list what the agent has done. */
export const STEP_PREFIX = '→ ';

/** What the page needs to show the workspace. */
export interface StartData {
  readonly version: string;
  /** The agent's working folder. */
  readonly folder: string;
  readonly models: readonly Model[];
  /** The latest first. */
  readonly sessions: readonly SessionTitle[];
  readonly failedPlugins: readonly string[];
}

export interface Model {
  readonly id: string;
  readonly name?: string;
}

export type ThemePreference = 'light' | 'dark' | 'system';
export interface SessionTitle {
  readonly id: string;
  readonly title: string;
  /** The assistant that the conversation was started with. */
  readonly assistant?: AssistantInUse;
}

/** A conversation with the agent. */
export interface Session extends SessionTitle {
  readonly changed: number;
  readonly messages: readonly Message[];
}

export interface AssistantInUse {
  readonly name: string;
  readonly instructions: string;
}

export interface Message {
  readonly role: 'user' | 'assistant';
  readonly content: string;
  /** Why a reply was cut off. Empty if no reason is known. */
  readonly failure?: string;
  /** True if the app quit, or the page was reloaded, before the reply was complete. */
  readonly interrupted?: true;
}

/**
 * Starts a conversation if it has no session. Repeats the session's last question if it has no
 * text.
 */
export interface Question {
  readonly session?: string;
  /** The id of the assistant to start a conversation with. */
  readonly assistant?: string;
  readonly model: string;
  readonly text?: string;
}

/** Connection of the bot that answers the user's colleagues in Feishu. */
export type FeishuBotState = 'none' | 'connecting' | 'connected' | 'refused';

/** One line of a streamed reply, as JSON. */
export type ReplyPart =
  | { readonly kind: 'session'; readonly session: SessionTitle }
  | { readonly kind: 'text'; readonly text: string }
  | { readonly kind: 'failure'; readonly message: string };

export interface Assistants {
  /** The workspace's assistants, from the list that the app keeps. */
  readonly shared: readonly SharedAssistant[];
  readonly personal: readonly PersonalAssistant[];
}

export interface SharedAssistant {
  readonly id: string;
  readonly name: string;
  readonly description: string;
  readonly instructions: string;
  readonly connectorIds: readonly string[];
  readonly skillNames: readonly string[];
  readonly materials: readonly Material[];
}

/** An assistant that the user has made, in the form that the app expects for an upload. */
export interface PersonalAssistant extends SharedAssistant {
  readonly source: 'personal';
}

export interface Material {
  readonly source: 'local' | 'my-files' | 'team-space';
  readonly kind: 'file' | 'folder';
  /** A local path, or the id of a cloud file. */
  readonly ref: string;
  readonly purpose: string;
  /** The app's proof that the user has picked the local path. */
  readonly proof?: string;
}

/** The workspace of the agent's that the app knows its folder by. */
export const WORKSPACE_ID = 'main';

/** What the page and the program that serves it say to each other. */
export interface StartData {
  readonly version: string;
  /** Where the agent works. */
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
}

/** A conversation with the agent. */
export interface Session extends SessionTitle {
  readonly changed: number;
  readonly messages: readonly Message[];
}

export interface Message {
  readonly role: 'user' | 'assistant';
  readonly content: string;
  /** Why an answer is not whole; empty when nobody said why. */
  readonly failure?: string;
}

/** Without a session it begins one; without a text it repeats the session's last question. */
export interface Question {
  readonly session?: string;
  readonly model: string;
  readonly text?: string;
}

/** The bot that answers the person's colleagues in Feishu. */
export interface FeishuBotState {
  /** Empty before it is set up. */
  readonly appId: string;
  readonly connected: boolean;
}

/** An answer comes as lines of JSON, each one of these. */
export type ReplyPart =
  | { readonly kind: 'session'; readonly session: SessionTitle }
  | { readonly kind: 'text'; readonly text: string }
  | { readonly kind: 'failure'; readonly message: string };

export interface Assistants {
  /** What colleagues share, as the app has noted it. */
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

/** One that the person has made, in the form in which the app asks for it. */
export interface PersonalAssistant extends SharedAssistant {
  readonly source: 'personal';
}

export interface Material {
  readonly source: 'local' | 'my-files' | 'team-space';
  readonly kind: 'file' | 'folder';
  /** A path of this computer, or the id of a cloud file. */
  readonly ref: string;
  readonly purpose: string;
  /** Of the app, that the person has picked that path. */
  readonly proof?: string;
}

import { requiredId } from '../common/page-arguments.ts';
import type { PageRequestRegistry, SendPush } from '../common/page-channel.ts';
import type { CloudSpaceActivation } from './activation.ts';
import type { AttentionTracker } from './attention/tracker.ts';
import type { CloudSpaceRealtime } from './live/realtime.ts';
import { cloudSpaceNavigate, cloudSpaceRequests, cloudSpaceUpdated } from './page-api.ts';
import {
  feedStatusOf,
  focusOf,
  messageIdsOf,
  navigationOf,
  optionalCursor,
  reactionOf,
  sendRequestOf,
  taskPatchOf,
} from './page-arguments.ts';
import type { ReminderNotifier } from './reminders/notifier.ts';
import type { CloudSpaceService } from './service.ts';

export interface CloudSpacePageOptions {
  readonly requests: PageRequestRegistry;
  readonly push: SendPush;
  readonly service: CloudSpaceService;
  readonly attention: AttentionTracker;
  readonly notifier: ReminderNotifier;
  readonly realtime: CloudSpaceRealtime;
  readonly activation: CloudSpaceActivation;
  /** Opens a web address in the system browser. */
  readonly openExternal: (address: string) => Promise<void>;
}

/** Handles page requests about channels, and pushes changes to the page. */
export function registerCloudSpaceIpcHandlers(options: CloudSpacePageOptions): void {
  const { requests, push, service, attention, notifier, realtime, activation } = options;
  const declarations = cloudSpaceRequests;

  requests.handle(declarations.activate, (_, sender) => activation.activate(sender));
  requests.handle(declarations.deactivate, activation.deactivate);
  requests.handle(declarations.overview, service.overview);
  requests.handle(declarations.connection, realtime.connectionState);
  requests.handle(declarations.setFocus, ([focus]) => realtime.setFocus(focusOf(focus)));
  requests.handle(declarations.messages, ([channelId, cursor]) =>
    service.messages(requiredId(channelId, 'Channel id'), optionalCursor(cursor)),
  );
  requests.handle(declarations.around, ([channelId, messageId]) =>
    service.messagesAround(
      requiredId(channelId, 'Channel id'),
      requiredId(messageId, 'Message id'),
    ),
  );
  requests.handle(declarations.thread, ([rootId, cursor]) =>
    service.thread(requiredId(rootId, 'Root message id'), optionalCursor(cursor)),
  );
  requests.handle(declarations.tasks, ([channelId, cursor]) =>
    service.tasks(requiredId(channelId, 'Channel id'), optionalCursor(cursor)),
  );
  requests.handle(declarations.updateTask, ([channelId, taskId, change]) => {
    const patch = taskPatchOf(change);
    return service.updateTask(
      requiredId(channelId, 'Channel id'),
      requiredId(taskId, 'Task id'),
      patch,
    );
  });
  requests.handle(declarations.send, ([request]) => service.send(sendRequestOf(request)));
  requests.handle(declarations.react, ([messageId, reaction]) =>
    service.react(requiredId(messageId, 'Message id'), reactionOf(reaction)),
  );
  requests.handle(declarations.reactions, ([channelId]) =>
    service.reactions(requiredId(channelId, 'Channel id')),
  );
  requests.handle(declarations.openWeb, async () => {
    const address = service.webUrl();
    if (address === null) return false;
    await options.openExternal(address);
    return true;
  });

  requests.handle(declarations.attention, attention.current);
  requests.handle(declarations.markAttentionRead, ([ids]) => attention.markRead(messageIdsOf(ids)));
  requests.handle(declarations.markAttentionUnread, ([ids]) =>
    attention.markUnread(messageIdsOf(ids)),
  );
  requests.handle(declarations.markThreadAttentionRead, ([rootId]) =>
    attention.markThreadRead(requiredId(rootId, 'Root message id')),
  );
  requests.handle(declarations.attentionFeed, ([status, cursor]) =>
    service.attentionFeed(feedStatusOf(status), optionalCursor(cursor, 'Feed cursor')),
  );

  requests.handle(declarations.takePendingNavigation, notifier.takePendingNavigation);
  requests.handle(declarations.requestNavigation, ([target]) => {
    notifier.leaveNavigation(navigationOf(target));
    push(cloudSpaceNavigate);
  });

  realtime.subscribe((update) => push(cloudSpaceUpdated, update));
  attention.subscribe((state) => push(cloudSpaceUpdated, { kind: 'attention', attention: state }));
}

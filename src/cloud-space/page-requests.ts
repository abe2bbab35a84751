import { requiredId } from '../common/page-arguments.ts';
import type { PageRequestRegistry, SendPush } from '../common/page-channel.ts';
import type { CloudSpaceActivation } from './activation.ts';
import type { AttentionTracker } from './attention/tracker.ts';
import { cloudSpaceNavigate, cloudSpaceRequests, cloudSpaceUpdated } from './channels.ts';
import type { CloudSpaceRealtime } from './live/realtime.ts';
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
  /** In the person's own browser. */
  readonly openExternal: (address: string) => Promise<void>;
}

/** Answers what pages ask of the channels, and tells them what changes there. */
export function registerCloudSpaceIpcHandlers(options: CloudSpacePageOptions): void {
  const { requests, push, service, attention, notifier, realtime, activation } = options;
  const asked = cloudSpaceRequests;

  requests.handle(asked.activate, (_, sender) => activation.activate(sender));
  requests.handle(asked.deactivate, activation.deactivate);
  requests.handle(asked.overview, service.overview);
  requests.handle(asked.connection, realtime.connectionState);
  requests.handle(asked.setFocus, ([focus]) => realtime.setFocus(focusOf(focus)));
  requests.handle(asked.messages, ([channelId, cursor]) =>
    service.messages(requiredId(channelId, 'Channel id'), optionalCursor(cursor)),
  );
  requests.handle(asked.around, ([channelId, messageId]) =>
    service.messagesAround(
      requiredId(channelId, 'Channel id'),
      requiredId(messageId, 'Message id'),
    ),
  );
  requests.handle(asked.thread, ([rootId, cursor]) =>
    service.thread(requiredId(rootId, 'Root message id'), optionalCursor(cursor)),
  );
  requests.handle(asked.tasks, ([channelId, cursor]) =>
    service.tasks(requiredId(channelId, 'Channel id'), optionalCursor(cursor)),
  );
  requests.handle(asked.updateTask, ([channelId, taskId, change]) => {
    const patch = taskPatchOf(change);
    return service.updateTask(
      requiredId(channelId, 'Channel id'),
      requiredId(taskId, 'Task id'),
      patch,
    );
  });
  requests.handle(asked.send, ([request]) => service.send(sendRequestOf(request)));
  requests.handle(asked.react, ([messageId, reaction]) =>
    service.react(requiredId(messageId, 'Message id'), reactionOf(reaction)),
  );
  requests.handle(asked.reactions, ([channelId]) =>
    service.reactions(requiredId(channelId, 'Channel id')),
  );
  requests.handle(asked.openWeb, async () => {
    const address = service.webUrl();
    if (address === null) return false;
    await options.openExternal(address);
    return true;
  });

  requests.handle(asked.attention, attention.current);
  requests.handle(asked.markAttentionRead, ([ids]) => attention.markRead(messageIdsOf(ids)));
  requests.handle(asked.markAttentionUnread, ([ids]) => attention.markUnread(messageIdsOf(ids)));
  requests.handle(asked.markThreadAttentionRead, ([rootId]) =>
    attention.markThreadRead(requiredId(rootId, 'Root message id')),
  );
  requests.handle(asked.attentionFeed, ([status, cursor]) =>
    service.attentionFeed(feedStatusOf(status), optionalCursor(cursor, 'Feed cursor')),
  );

  requests.handle(asked.takePendingNavigation, notifier.takePendingNavigation);
  requests.handle(asked.requestNavigation, ([target]) => {
    notifier.leaveNavigation(navigationOf(target));
    push(cloudSpaceNavigate);
  });

  realtime.subscribe((update) => push(cloudSpaceUpdated, update));
  attention.subscribe((state) => push(cloudSpaceUpdated, { kind: 'attention', attention: state }));
}

// The owner's arrangement of the sidebar, stored for each business.
import { normalLayout } from '../../app/src/shared/records/sidebar-layout.ts';
import type { Routes } from '../server/routes.ts';
import type { Businesses } from './businesses.ts';
import { perBusiness } from './collection.ts';
import { largeBusiness } from './large-business.ts';

export function arrangementRoutes(businesses: Businesses): Routes {
  const savedOf = perBusiness(businesses, ({ id }) => ({
    layout: normalLayout(id === largeBusiness.id ? largeBusiness.layout : {}),
  }));
  return {
    'GET /api/agents/sidebar-layout': (call) => ({ body: savedOf(call) }),
    'PUT /api/agents/sidebar-layout': (call) => {
      savedOf(call).layout = normalLayout(call.body.layout);
      return { body: savedOf(call) };
    },
  };
}
